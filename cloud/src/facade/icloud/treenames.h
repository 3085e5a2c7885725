#pragma once
// Names for new folders of the classic tree.
#include "base/tree.h"

QString freeFolderName(const Tree& tree, int parentId);
