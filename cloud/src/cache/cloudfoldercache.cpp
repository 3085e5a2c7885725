#include "cache/cloudfoldercache.h"

#include "db/treenodes.h"

template class Singleton<CloudFolderCache>;

CloudFolderCache::CloudFolderCache() : Tree(treeRoot), m_cache(Singleton<CloudCache>::instance()) {}

QVector<int> CloudFolderCache::childrenOf(int id) const {
    QVector<int> folders;
    m_cache->getFolderChildren(id, folders);
    return folders;
}

int CloudFolderCache::parent(int id) const { return m_cache->parent(id); }

QString CloudFolderCache::name(int id) const { return m_cache->name(id); }
