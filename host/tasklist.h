#pragma once
// Reads the lists of transfers, which the library makes for pages, and turns them into lines for a terminal.
#include <QJsonArray>
#include <QJsonObject>
#include <QStringList>

#include "facade/transferlists.h"
#include "host/remotedrive.h"

namespace tasklist {
cloudcore::ListType kindOf(const TaskKeeper::Task& task);  // the list that has the task until it ends

// Returns a task's number as the user sees and types it: "12" on the disk, "m12" on the mounted drive, "c12" in the
// classic tree.
QString numberText(int id, TaskKeeper::Kind keeper);

// Returns the lists of uploads, downloads and finished transfers. `stopped`, from TransferNotes, becomes a fourth list.
QJsonObject read(const QJsonArray& stopped = {});
// Key in the lists: true while a request is still running, which may add more files.
constexpr char IsSearching[] = "isSearching";
// Key in a row of `stopped`: true if the process ended before the library had made a task for the request.
constexpr char IsInterrupted[] = "isInterrupted";
QStringList unfinished(const QJsonObject& lists);
QStringList finished(const QJsonObject& lists);
// Adds the failed transfers that no row of the lists shows, such as files in folders, and advice on what is missing.
// There may be thousands of transfers, so call this only for the command "tasks".
void nameFailed(QJsonObject& lists);
QStringList failed(const QJsonObject& lists);  // a line for each transfer that nameFailed() has added
// Returns the lines of advice that nameFailed() has added. If it wasn't called, tells the user to type "tasks".
QStringList advice(const QJsonObject& lists);
QString adviceOnCards();  // for uploads whose local files may be on another memory card
// Returns how much of all unfinished transfers of this kind has arrived.
int percent(const QJsonObject& lists, cloudcore::ListType kind);
}  // namespace tasklist
