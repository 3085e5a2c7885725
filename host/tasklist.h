#pragma once
// The lists of transfers as the library gives them to pages, in words for a terminal.
#include <QJsonArray>
#include <QJsonObject>
#include <QStringList>

#include "host/remotedrive.h"

namespace tasklist {
enum Kind { Uploads = 1, Downloads = 2, Finished = 3 };  // as the library numbers them
Kind kindOf(const TaskKeeper::Task& task);               // until it has ended

// How a task is called here.
QString numberText(int id, TaskKeeper::Kind keeper);

// All three, with their totals; the last one with what was stopped (host/transfernotes.h).
QJsonObject read(const QJsonArray& stopped = {});
constexpr char IsSearching[] = "isSearching";  // set where more is still to be found than the lists show
QStringList unfinished(const QJsonObject& lists);
QStringList finished(const QJsonObject& lists);
// All that has failed without being among the first few of a list, such as what lies in folders. There may be thousands.
void nameFailed(QJsonObject& lists);
QStringList failed(const QJsonObject& lists);      // as far as they were named
int percent(const QJsonObject& lists, Kind kind);  // of the bytes of what is under way
}  // namespace tasklist
