#include "db/treenodes.h"

#include "base/records/cloudfile.h"
#include "base/records/spaces.h"
#include "db/clouddb.h"

namespace {
// Older versions stored paths with backslashes, which are read as slashes. But if a path begins with a slash, a
// backslash in it belongs to a file's name and stays.
struct SlashedPath : Plain<QString> {
    static QString read(const SqlQuery& row, int column) {
        QString path = row.stringValue(column);
        return path.startsWith('/') ? path : path.replace('\\', '/');
    }
};
}  // namespace

// Some text columns have their own name as default value, as in all earlier versions. dropColumnNames() empties such
// texts.
const Table<CloudFileBase>& treeNodes() {
    using Db = CloudDb;
    using Node = CloudFileBase;
    using File = CloudFile;
    static const auto& table = *new Table<Node>(
        "CloudFile",
        {
            {"id", "INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL", NoSelector, field<&Node::id>()},
            {"sid", "TEXT", Db::sid, field<&Node::getsid, &Node::setsid>()},
            {"pid", "INTEGER", Db::pid, field<&Node::pid>()},
            {"psid", "TEXT", Db::psid, field<&Node::getpsid, &Node::setpsid>()},
            {"name", "TEXT", Db::name, field<&Node::getname, &Node::setname>()},
            {"type", "INTEGER", Db::type, field<&Node::type>()},
            {"status", "INTEGER", Db::status, field<&Node::status>()},
            {"realDownloadId", "INTEGER", Db::realDownloadId, field<&Node::realDownloadId>()},
            {"downRootDir", "TEXT", Db::downRootDir, field<&Node::getdownRootDir, &Node::setdownRootDir>()},
            {"error", "INTEGER", Db::error, field<&Node::error>()},
            {"flags", "INTEGER", Db::flags},
            {"size", "BIGINT", Db::size, field<&Node::size>()},
            {"currentSize", "BIGINT", Db::currentSize, field<&Node::currentSize>()},
            {"taskId", "TEXT", Db::taskId, field<&File::gettaskId, &File::settaskId>()},
            {"localPath", "TEXT", Db::localPath, field<&Node::getlocalPath, &Node::setlocalPath, SlashedPath>()},
            {"thumbnailPath", "TEXT", Db::thumbnailPath,
             field<&File::getbigThumbnailPath, &File::setbigThumbnailPath>()},
            {"thumbnailUrl", "TEXT", Db::thumbnailUrl, field<&File::getbigThumbnailUrl, &File::setbigThumbnailUrl>()},
            {"transferUrl", "TEXT", Db::transferUrl, field<&File::gettransferUrl, &File::settransferUrl>(),
             Logging::Masked},
            {"uploadPsid", "TEXT", Db::uploadPsid, field<&File::getuploadPsid, &File::setuploadPsid>()},
            {"createTime", "INTEGER", Db::createTime, field<&Node::getcreateTime, &Node::setcreateTime>()},
            {"updateTime", "INTEGER", Db::updateTime, field<&Node::getupdateTime, &Node::setupdateTime>()},
            {"taskStartTime", "INTEGER", Db::taskStartTime, field<&Node::gettaskStartTime, &Node::settaskStartTime>()},
            {"localUpdateTime", "INTEGER DEFAULT -1", Db::localUpdateTime,
             field<&Node::getlocalupdateTime, &Node::setlocalupdateTime>()},
            {"MD5", "TEXT DEFAULT MD5", Db::MD5, field<&File::getMD5, &File::setMD5>()},
            {"sharer", "TEXT DEFAULT sharer", Db::sharer, field<&Node::getsharer, &Node::setsharer>()},
            {"totalRecord", "INTEGER DEFAULT -1", Db::totalRecord, field<&CloudFolder::totalRecord, CloudFolder>()},
            {"serverFilePath", "TEXT DEFAULT serverFilePath", Db::serverFilePath,
             field<&Node::getserverFilePath, &Node::setserverFilePath>()},
            {"isShared", "INTEGER DEFAULT -1", Db::isShared, field<&Node::isShared>()},
            {"businessType", "INTEGER DEFAULT 0", Db::businessType, field<&Node::businessType>()},
            {"businessRootSid", "TEXT", Db::businessRootSid,
             field<&Node::getbusinessRootSid, &Node::setbusinessRootSid>()},
            {"modifier", "TEXT", Db::modifier, field<&Node::getmodifier, &Node::setmodifier>()},
            {"status2", "INTEGER DEFAULT 1", Db::status2, field<&Node::status2>()},
            {"isOfficeFile", "INTEGER DEFAULT 0", Db::isOfficeFile, field<&Node::isOfficeFile>()},
            {"version", "TEXT", Db::version, field<&File::getversion, &File::setversion>()},
            {"currentSid", "TEXT", Db::currentSid, field<&File::getcurrentSid, &File::setcurrentSid>()},
            {"HASH", "TEXT", Db::HASH, field<&File::getHASH, &File::setHASH>()},
            {"localStamp", "TEXT", Db::localStamp, field<&Node::getlocalStamp, &Node::setlocalStamp>()},
            {"askedAt", "INTEGER DEFAULT 0", Db::askedAt, field<&Node::askedAt>()},
            {"revisionId", "TEXT", Db::revisionId, field<&File::getrevisionId, &File::setrevisionId>()},
        },
        {
            {"idxId", "id, type", Index::WithTable},
            {"idxPid", "pid", Index::WithTable},
            {"idxSidPid", "sid, pid"},
            {"idxRealDownloadId", "realDownloadId"},
            {"idxUpdateTime", "updateTime", Index::WithTable},
            {"idxPidType", "pid, type, name"},
            {"idxPidOrder", "pid, taskStartTime, id, type"},  // enough to list a node's children without the table
            {"idxMD5", "MD5"},
            // Only transfers have a local path. Other rows aren't in this index, so it doesn't slow down the storing of
            // listed folders.
            {"idxLocalPath", "localPath", Index::EveryStart, false, "localPath<>''"},
        });
    return table;
}

const QVector<int>& folderTypes() {
    static const auto& types = *new QVector<int>{0, 8, 107, 108, 109, 111, 112, 113, 114, 115, 116};
    return types;
}

int nodeTypeOf(int treeType) {
    if (treeType == 106 || treeType == 110 || (treeType >= 300 && treeType <= 303)) return NodeFile;
    return folderTypes().contains(treeType) ? NodeFolder : NodeUnknown;
}

bool isNewestFirst(const CloudFileBase& folder) {
    return folder.type == TransferListNode && folder.getname() == finishListName;
}

void dropColumnNames(CloudFileBase& node) {
    if (node.getsharer() == "sharer") node.setsharer({});
    if (node.getserverFilePath() == "serverFilePath") node.setserverFilePath({});
    if (auto* const file = dynamic_cast<CloudFile*>(&node); file && file->getMD5() == "MD5") file->setMD5({});
}

CloudFileBasePtr newTreeNode(int treeType) {
    const auto make = [treeType](auto node) -> CloudFileBasePtr {
        node->type = treeType;
        return node;
    };
    if (nodeTypeOf(treeType) == NodeFile) return make(QSharedPointer<CloudFile>::create());
    switch (treeType) {
        case AccountNode: return make(QSharedPointer<CloudAccount>::create());
        case GroupRootNode: return make(QSharedPointer<CloudGroup>::create());
        case FamilyRootNode: return make(QSharedPointer<CloudFamily>::create());
        case PhotoRootNode:
        case PhotoAlbumNode: return make(QSharedPointer<CloudPhoto>::create());
        default: return make(QSharedPointer<CloudFolder>::create());
    }
}
