#include "cache/cloudfoldercache.h"

CloudFolderCache::CloudFolderCache() : Tree(-2), m_cache(Singleton<CloudCache>::instance()) {}

QVector<int> CloudFolderCache::childrenOf(int id) const {
    QVector<int> folders;
    m_cache->getFolderChildren(id, folders);
    return folders;
}

int CloudFolderCache::childNumber(int id) const { return childrenOf(id).size(); }

int CloudFolderCache::childAt(int id, int row) const { return childrenOf(id).value(row, NoNode); }

int CloudFolderCache::parent(int id) const { return m_cache->parent(id); }

int CloudFolderCache::index(int id) const { return childrenOf(parent(id)).indexOf(id); }

QString CloudFolderCache::name(int id) const { return m_cache->name(id); }
