#pragma once
// The table of the classic tree, which CloudDb uses. Older versions also kept the disk's transfer tasks in it.
#include "base/db/table.h"
#include "base/records/cloudfilebase.h"

// The types of nodes that this code uses by name. Other numbers stand for further kinds of files and folders at the
// service.
enum TreeNodeType {
    DriveNode = -1,
    ServerFolderNode = 0,
    AccountNode = 100,
    TransferListNode = 103,
    GroupRootNode = 107,
    FamilyRootNode = 108,
    FamilyFilesNode = 109,
    PhotoRootNode = 111,
    PhotoAlbumNode = 112,
};

constexpr int treeRoot = -2;  // the parent of all accounts; it has no row

// Transfer lists are found by these names, so they must never be translated.
constexpr char uploadListName[] = "upload list", downloadListName[] = "download list", finishListName[] = "finish list",
               virtualListName[] = "virtual upload list", stoppedListName[] = "stopped list";

const Table<CloudFileBase>& treeNodes();  // CloudDb::Field numbers its columns

int nodeTypeOf(int treeType);       // returns NodeFolder, NodeFile or NodeUnknown
const QVector<int>& folderTypes();  // the types for which nodeTypeOf() returns NodeFolder

// Returns whether the folder lists its newest node first. Only the list of finished transfers does.
bool isNewestFirst(const CloudFileBase& folder);

// Some columns have their own name as default value. So in rows that are older than the column sharer, the sharer is
// "sharer". This function empties such texts in the record.
void dropColumnNames(CloudFileBase& node);

// Makes an empty record for a node of this type, such as a CloudFile or a CloudAccount.
CloudFileBasePtr newTreeNode(int treeType);
