#pragma once
// The classic tree without its files, for a view in which the user chooses a folder. All nodes come from CloudCache.
#include "cache/cloudcache.h"

class CLOUD_API CloudFolderCache : public Tree, public Singleton<CloudFolderCache> {
    friend class Singleton<CloudFolderCache>;

public:
    int childNumber(int id) const override { return childrenOf(id).size(); }
    int childAt(int id, int row) const override { return childrenOf(id).value(row, NoNode); }
    int parent(int id) const override;
    int index(int id) const override { return childrenOf(parent(id)).indexOf(id); }
    QString name(int id) const override;
    QVector<int> childrenOf(int id) const override;

protected:
    CloudFolderCache();
    virtual ~CloudFolderCache() = default;

private:
    CloudCache* const m_cache;
};
extern template class Singleton<CloudFolderCache>;
