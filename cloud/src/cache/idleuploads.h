#pragma once
// Uploads that wait in a folder which has ended with errors, and what the lists and the restore ask of such folders.
#include "base/records/cloudfolder.h"

bool isStoppedTask(const CloudFileBasePtr& task);          // itself, not what lies above it
bool isFolderDoneWithErrors(const CloudFileBasePtr& task);
int requeueIdleWaitingUploadChildrenGlobally(const QString& lsid);
