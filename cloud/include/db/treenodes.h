#pragma once
// The table of the classic tree. CloudDb keeps it; older versions had their transfer lists in it, too.
#include "base/db/table.h"
#include "base/records/cloudfilebase.h"

// What a node is to the tree; every other number is a kind of folder or file at the service.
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

constexpr int treeRoot = -2;  // above the accounts; has no row

// By these names transfer lists are found, in every language.
constexpr char uploadListName[] = "upload list", downloadListName[] = "download list", finishListName[] = "finish list",
               virtualListName[] = "virtual upload list", stoppedListName[] = "stopped list";

const Table<CloudFileBase>& treeNodes();  // a constant, made on first use; selectors are those of CloudDb::Field

int nodeTypeOf(int treeType);       // a NodeType
const QVector<int>& folderTypes();  // those of folders at the service

// The list of finished transfers; all other folders give their oldest node first.
bool isNewestFirst(const CloudFileBase& folder);

// Rows that are older than some text columns have the columns' names there: nothing is known of that. So do those of accounts,
// and keep it.
void dropColumnNames(CloudFileBase& node);

// A record of the class that nodes of this type have.
CloudFileBasePtr newTreeNode(int treeType);
