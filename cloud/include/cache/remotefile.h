#pragma once
// What an upload's task knows about its file at the service. This decides whether the upload goes on after an
// interruption, begins again, or replaces a file there.
//
// The record keeps this knowledge in several fields, which only mean something together. So ask the questions below
// instead of comparing the fields. docs/tasks.md tells what an upload does in each state.
#include <QPair>
#include <QVariant>
#include <QVector>

#include "base/records/cloudfile.h"
#include "db/clouddiskdb.h"

// New values for fields of a task. keepFacts() stores them in the task's record and row (disk/taskfacts.h).
using TaskFacts = QVector<QPair<CloudDiskDb::Field, QVariant>>;

namespace cloudcore::remote {

enum class State {
    None,        // nothing at the service comes from this task
    MaybeThere,  // the service was asked to create the file, but the file's id isn't known
    // The ids of the file and of its upload are known. The upload may be complete by now, as its end doesn't change this
    // state. But when the user requests a finished file again, the task forgets the upload's id.
    KnownUpload,
    KnownFile,  // the task has uploaded the file, and has begun no newer upload
    NotOurs,    // the file may come from somebody else, or from another local file: the upload must not replace it
};
State state(const CloudFile& upload);

// Returns whether a request of this task may have created something at the service that still counts as the task's own.
// Works for folders, too.
bool mayBeOurs(const CloudFileBase& upload);
// Returns whether the task knows the id of an upload. Also true after that upload's end.
bool hasUploadId(const CloudFile& upload);
// Returns whether the file had been uploaded when the user requested it again. Then its run sends it only if it has
// changed. Ask this before the run changes the task's stage.
bool isSentOnlyIfChanged(const CloudFile& upload);

// ---- Changes, for keepFacts() ----
TaskFacts forgotten();      // the task forgets its file and its upload: State::None
TaskFacts nothingIsOurs();  // the task keeps the file's id, if it has one, but must not replace the file

}  // namespace cloudcore::remote
