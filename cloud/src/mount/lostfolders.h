#pragma once
// Folders that can't be made, or that somebody has deleted at the service meanwhile.
#include "cache/taskstore.h"

// The task's folder isn't at the service any more: the loop for folders makes it anew, and the task finds it at its next
// start. At the top nobody could.
void makeAnewAbove(TaskStore& store, const CloudFileBasePtr& task);
