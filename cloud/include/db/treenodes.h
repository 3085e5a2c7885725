#pragma once
// The table of the classic tree. CloudDb keeps it; older versions had their transfer lists in it, too.
#include "base/db/table.h"
#include "base/records/cloudfilebase.h"

const Table<CloudFileBase>&
treeNodes();  // a constant, made on first use; selectors are those of CloudDb::Field

int nodeTypeOf(int treeType);  // a NodeType

// The list of finished transfers; all other folders give their oldest node first.
bool isNewestFirst(const CloudFileBase& folder);

// A record of the class that nodes of this type have.
CloudFileBasePtr newTreeNode(int treeType);
