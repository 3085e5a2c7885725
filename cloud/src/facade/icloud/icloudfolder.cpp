#include "facade/icloudfolder.h"

#include "cache/cloudcache.h"
#include "cache/cloudfoldercache.h"
#include "db/treenodes.h"
#include "facade/icloud.h"
#include "treenames.h"

template class Singleton<ICloudFolder>;

static const CloudFolderCache& folders() { return *CloudFolderCache::instance(); }

ICloudFolder::ICloudFolder() : Tree(-2) {}
ICloudFolder::~ICloudFolder() = default;

// If `id` is the root's, replaces it by the id of the account to which the host's current folder belongs. Returns 1 if
// that folder belongs to no account.
int ICloudFolder::replaceID(int& id) const {
    if (id != rootId()) return 0;
    const int account = CloudCache::instance()->accountId(ICloud::instance()->getCurrentDir());
    if (account == NoNode) return 1;
    id = account;
    return 0;
}

int ICloudFolder::childNumber(int id) const { return id == rootId() ? 1 : folders().childNumber(id); }

int ICloudFolder::childAt(int id, int row) const { return replaceID(id) ? int(NoNode) : folders().childAt(id, row); }

int ICloudFolder::parent(int id) const {
    if (id == rootId()) return NoNode;
    const auto above = CloudCache::instance()->getCloudFolderById(folders().parent(id));
    if (!above) return NoNode;
    return above->type == AccountNode ? rootId() : above->id.loadAcquire();
}

int ICloudFolder::index(int id) const { return folders().index(id); }

QVariant ICloudFolder::data(int id, int role) const {
    if (role != Qt::DisplayRole) return {};
    const auto folder = CloudCache::instance()->getCloudFolderById(id);
    return folder ? folder->getname() : QString("");
}

bool ICloudFolder::dirExists(const QString& name, int parentId) {
    return folders().find(parentId, name, false) != NoNode;
}

QString ICloudFolder::defaultNewFolderName(int parentId) { return freeFolderName(folders(), parentId); }
