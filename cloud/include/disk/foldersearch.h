#pragma once
// Goes through a folder's list, newest first: for what the service finds by no request, such as any name on the mounted
// drive, or what came of a request whose answer got lost.
#include <functional>

#include "cache/taskstore.h"
#include "net/pds/cloudnetpdsbase.h"

using NodeTest = std::function<bool(const CloudFileBase&)>;
// The first one that fits, or null. Not 0: nobody knows.
using FolderSearch = std::function<qint64(const NodeTest& fits, CloudFileBasePtr& found)>;

// since: what hasn't changed for longer isn't looked at; 0 for all.
qint64 findInFolder(CloudNetPDSBase& client, int space, const QString& folder, qint64 since, const NodeTest& fits,
                    CloudFileBasePtr& found);

// What an earlier request has made for this upload although nobody has heard of it (cache/sameness.h), and no other upload
// has taken. It belongs to the task from then on, whose row follows with the caller's next write. Without any, sid is empty.
// A request that is only seconds old may still be carried out: that is awaited.
qint64 findOutcome(TaskStore& store, const CloudFileBasePtr& task, const QString& digest, const FolderSearch& search,
                   const std::function<bool()>& isStopped, QString& sid);
