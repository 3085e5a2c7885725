/*
 * Turns the library's pages of transfers into lines for the terminal. read() gathers the pages and
 * the stopped tasks in one JSON object, and nameFailed() then corrects rows in it and adds the
 * failures and the advice. The functions that return lines, and percent(), only read that object.
 * So nameFailed() has to run between read() and failed(), or there are no failures to show. Rows
 * and tasks are matched by the text of numberText().
 */
#include "host/tasklist.h"

#include <QJsonArray>
#include <QMap>

#include "account/accountmanager.h"
#include "base/results.h"
#include "cache/cache.h"
#include "facade/iclouddisk.h"
#include "host/classictasks.h"
#include "host/terminal.h"

using namespace cloudcore;  // for the numbers of the lists

namespace {
constexpr int MostRows = 8;  // of each list; more wouldn't leave room on the screen for earlier output

// Returns the word for a row's state.
QString stateText(const QJsonObject& row) {
    // Uploads and downloads share this map, so a row's status alone gives the word. A status that
    // isn't in it gives "preparing".
    static const QMap<int, QString> states{{Uploading, "uploading"},     {UploadHeld, "paused"},
                                           {UploadWaiting, "waiting"},   {UploadHashing, "reading"},
                                           {UploadFinished, "uploaded"}, {UploadFinishedAtOnce, "uploaded"},
                                           {Downloading, "downloading"}, {DownloadHeld, "paused"},
                                           {DownloadWaiting, "waiting"}, {DownloadFinished, "downloaded"}};
    const QString state = states.value(row["status"].toInt(), "preparing");
    // A paused and a failed transfer have the same status. Only the error text tells them apart.
    return state == "paused" && !row["errorStr"].toString().isEmpty() ? QStringLiteral("failed") : state;
}

// Returns the speed that the library tells its pages, such as "1.20MB/s". If no bytes are being transferred, the
// library tells "0Byte/s", a word such as "uploading", or nothing. Then this returns an empty text.
QString speedText(const QJsonObject& object, const char* key) {
    const QString text = object[key].toString();
    // "0Byte/s" is dropped, but "0.50KB/s" stays, since its second character is a point.
    return !text.isEmpty() && text[0].isDigit() && !text.startsWith("0B") ? text : QString();
}

// A failed transfer never shows 100 %. The library tells that of a downloaded folder in which files have failed.
QString percentText(const QJsonObject& row) {
    // toInt() would give 0 for a size that doesn't fit into an int, that is from 2 GB on.
    const qint64 total = row["totalSize"].toVariant().toLongLong(), done = row["currentSize"].toVariant().toLongLong();
    // While a file is being read, currentSize isn't used. Otherwise the division rounds down, so
    // 999 of 1000 bytes are 99 %, and qMax() keeps an empty file from a division by zero.
    const qint64 percent =
        row["status"] == UploadHashing ? row["calcMd5Progress"].toInt() : done * 100 / qMax(total, 1LL);
    const bool isShown = total > 0 && (percent < 100 || stateText(row) != "failed");
    // Both texts are five characters wide, so what follows stays in its column.
    return isShown ? QStringLiteral("%1 %").arg(percent, 3) : QStringLiteral("     ");
}

// The number takes 5 columns and the state 11, the length of "downloading". With the spaces
// between them, the state begins after 7 columns and the rest after 19. The lines without a number
// are indented to match.
QString rowText(const QJsonObject& row, bool isFinished) {
    const int number = row["ID"].toInt();  // above 0 only after the task has got its row in the database
    const QString error = row["errorStr"].toString();
    QString text =
        QStringLiteral("%1  %2 ")
            .arg(number > 0 ? tasklist::numberText(number, TaskKeeper::Kind(row["mountType"].toInt())) : QString(), 5)
            .arg(isFinished && !error.isEmpty() ? "in part" : stateText(row), -11);
    if (!isFinished) text += percentText(row) + "  " + speedText(row, "speed").leftJustified(10) + " ";
    text += row["name"].toString();
    // A missing key counts as 0, so this works whichever of the two counts a row has.
    const int files = row["uploadFileTotal"].toInt() + row["totalFileCount"].toInt();
    QStringList facts{sizeText(row["totalSize"].toVariant().toLongLong())};
    if (files > 0) facts << QStringLiteral("%1 files").arg(files);
    if (row.contains("expectLeftTime"))
        facts << timeText(row["expectLeftTime"].toVariant().toLongLong() * 1000) + " left";
    if (!error.isEmpty()) facts << error;
    return text + "  (" + facts.join(", ") + ")";
}

QStringList moreOf(const QJsonObject& list) {
    // totalRecord also counts the tasks beyond the page: with 11 in total and 8 records, the line
    // says "and 3 more".
    const int more = list["totalRecord"].toInt() - list["records"].toArray().size();
    return more > 0 ? QStringList(QStringLiteral("       and %1 more").arg(more)) : QStringList();
}

QStringList rowsOf(const QJsonObject& list, bool isFinished) {
    QStringList lines;
    for (const QJsonValue& row : list["records"].toArray()) lines << rowText(row.toObject(), isFinished);
    return lines + moreOf(list);
}

// Removes folders that haven't ended yet. The library already lists a folder as finished when one of its files has
// ended, although the folder is still in another list, too.
void leaveOutOpen(QJsonObject& finished) {
    const QJsonArray all = finished["records"].toArray();
    QJsonArray ended;
    for (const QJsonValue& row : all) {
        const TaskKeeper::Task task = cache().at(row["LSID"].toString());
        const bool isOpen = task && !task::isOver(task->status);
        // A row whose task isn't in the cache can't be checked and counts as ended. Its state must
        // still be "uploaded" or "downloaded".
        if (!isOpen && stateText(row.toObject()).endsWith("loaded")) ended << row;
    }
    finished["records"] = ended;
    // Lowers the total by the rows removed, so that moreOf() stays right. If 2 of 8 rows go and
    // the total was 12, it becomes 12 - 8 + 6 = 10, and there are still 4 more.
    finished["totalRecord"] = finished["totalRecord"].toInt() - all.size() + ended.size();
}

constexpr char StoppedKey[] = "stopped", FailedKey[] = "failed", AdviceKey[] = "advice";
QStringList stoppedRowsOf(const QJsonObject& list) {
    QStringList lines;
    for (const QJsonValue& row : list["records"].toArray()) {
        const QString name = row["name"].toString(), path = row["path"].toString();
        const char* const state = row[tasklist::IsInterrupted].toBool() ? "interrupted" : "stopped";
        lines << QStringLiteral("       %1 ").arg(state, -11) +
                     (path.isEmpty() ? name : QStringLiteral("%1  (%2)").arg(name, path));
    }
    return lines + moreOf(list);
}

// The keys of the lists are digits, so they can't collide with the words above.
QString keyOf(ListType kind) { return QString::number(kind); }

// Adds the rows of the classic tree to a page that has the rows of the disk and of the mounted drive. "mountType" tells
// where a row comes from, so the added rows get it, too.
void addClassic(int list, QJsonObject& page) {
    const QJsonObject classic = classictasks::page(list, MostRows);
    QJsonArray rows = page["records"].toArray();
    // Speed and progress are ready-made texts that can't be added up. The classic ones are only
    // taken if the page has no rows of its own.
    if (rows.isEmpty()) {
        page["speedSum"] = classic["speedSum"];
        if (list != FinishedList) page["progress"] = classictasks::progress(list == UploadList);
    }
    for (const QJsonValue& value : classic["records"].toArray()) {
        QJsonObject row = value.toObject();
        row["mountType"] = int(TaskKeeper::Classic);
        rows << row;
    }
    page["records"] = rows;
    page["totalRecord"] = page["totalRecord"].toInt() + classic["totalRecord"].toInt();
}
}  // namespace

ListType tasklist::kindOf(const TaskKeeper::Task& task) {
    return task->operType == OperUpload ? UploadList : DownloadList;
}

// The books number their tasks separately, so 12, m12 and c12 are three different tasks.
QString tasklist::numberText(int id, TaskKeeper::Kind keeper) {
    static const QMap<TaskKeeper::Kind, QString> marks{{TaskKeeper::Mounted, "m"}, {TaskKeeper::Classic, "c"}};
    return marks.value(keeper) + QString::number(id);
}

QJsonObject tasklist::read(const QJsonArray& stopped) {
    QJsonObject lists;
    const bool hasClassic = classictasks::areAny();
    for (const ListType kind : {UploadList, DownloadList, FinishedList}) {
        QJsonValue page;
        ICloudDisk::instance()->h5transferListNew(AccountManager::instance()->getCurrentUserID(), kind, {}, 1, MostRows,
                                                  page, 0, {}, 0);
        QJsonObject list = page.toObject();
        if (hasClassic) addClassic(kind, list);
        // Comes after addClassic(), so that the classic rows are checked, too.
        if (kind == FinishedList) leaveOutOpen(list);
        lists[keyOf(kind)] = list;
    }
    QJsonArray first;
    for (int i = 0; i < qMin(stopped.size(), MostRows); ++i) first << stopped[i];
    // Has the shape of a library page, but the total counts all stopped tasks, so moreOf() works
    // here as well.
    lists[StoppedKey] = QJsonObject{{"records", first}, {"totalRecord", stopped.size()}};
    return lists;
}

QStringList tasklist::unfinished(const QJsonObject& lists) {
    QStringList lines;
    for (const ListType kind : {UploadList, DownloadList}) {
        const QJsonObject list = lists[keyOf(kind)].toObject();
        const QStringList rows = rowsOf(list, false);
        lines += rows;
        // For a single line, the sum would only repeat it.
        if (rows.size() < 2) continue;
        lines << QStringLiteral("       all %1: %2  %3")
                     .arg(kind == UploadList ? "uploads" : "downloads", list["progress"].toString(),
                          speedText(list, "speedSum"));
    }
    if (lists[IsSearching].toBool()) lines << "       looking for more";
    return lines;
}

static QString numberOf(const QJsonValue& row) {
    return tasklist::numberText(row["ID"].toInt(), TaskKeeper::Kind(row["mountType"].toInt()));
}

// Shows uploads as failed if their local files are gone. The library calls them waiting until it tries them.
static void showGone(QJsonObject& lists) {
    // Collects the numbers first, because a row doesn't tell the local path. Only waiting uploads
    // are looked at.
    QSet<QString> gone;
    for (const TaskKeeper::Task& task : tasks::all())
        for (const TaskKeeper::Task& part : TaskKeeper::of(task).partsOf(task))
            if (part->operType == OperUpload && tasks::is(task::State::Waiting, part) && tasks::isGone(*part))
                gone << tasklist::numberText(part->id, TaskKeeper::of(part).kind());
    QJsonObject uploads = lists[keyOf(UploadList)].toObject();
    QJsonArray rows = uploads["records"].toArray();
    for (QJsonValueRef shown : rows) {
        QJsonObject row = shown.toObject();
        if (!gone.contains(numberOf(row))) continue;
        // This status together with an error text is what stateText() calls "failed".
        row["status"] = UploadHeld;
        row["errorStr"] = CloudErrorDescription(result::LocalFileMissing, ErrOpUpload, NodeFile);
        shown = row;
    }
    // Qt's JSON objects and arrays are copied by value, so the changed rows must be put back at
    // each level, up to `lists`.
    uploads["records"] = rows;
    lists[keyOf(UploadList)] = uploads;
}

void tasklist::nameFailed(QJsonObject& lists) {
    showGone(lists);
    // Failed tasks with a row already show their error there. The others, such as those beyond the
    // first MostRows, are named in `failed`.
    QSet<QString> shown;
    for (const ListType kind : {UploadList, DownloadList})
        for (const QJsonValue& row : lists[keyOf(kind)].toObject()["records"].toArray()) shown << numberOf(row);
    const bool isAnyStopped = lists[StoppedKey].toObject()["totalRecord"].toInt() > 0;
    bool canClear = isAnyStopped, canStart = !classictasks::hasFoundAll();
    bool needsName = false, needsTarget = false, isGoneFromFolder = false, isElsewhere = false;
    QJsonArray failed, advice;
    for (const TaskKeeper::Task& task : tasks::all()) {
        const tasks::Standing standing = tasks::standingOf(task);
        canClear |= standing.hasFailed;
        // A task that is merely paused can be started. For one with failures, the reasons below
        // decide.
        canStart |= standing.isHeld && !standing.hasFailed;
        if (!standing.hasFailed) continue;
        // Asked once for each task, since it is only true if the task itself is its only reason.
        const bool isTargetLost = tasks::hasLostTarget(task);
        needsTarget |= isTargetLost;
        for (const TaskKeeper::Task& reason : tasks::reasonsOf(task)) {
            const bool isRefused = tasks::hasRefusedName(*reason);
            const bool isGone = reason->operType == OperUpload && tasks::isGone(*reason);
            // A new name doesn't help a file that is gone, so that one gets no advice to rename
            // it.
            needsName |= isRefused && !isGone;
            const bool isDeleted = isGone && tasks::isDeleted(reason, task);
            // Only for files in a folder: for a task of its own, whyFailed() already says how to
            // take it off the list.
            isGoneFromFolder |= isDeleted && reason != task;
            isElsewhere |= isGone && !isDeleted;
            // One reason that a start may cure is enough. If a folder has one file with a refused
            // name and one that failed for another cause, both pieces of advice appear.
            canStart |= !isRefused && !isGone && !isTargetLost;
            if (!shown.contains(numberText(reason->id, TaskKeeper::of(reason).kind())))
                failed << tasks::whyFailed(reason, task).message;
        }
    }
    // Each flag gives its advice once, however many tasks have set it.
    if (isAnyStopped) advice << "To transfer what was interrupted or stopped, \"put\" or \"get\" it again.";
    if (needsName) advice << "Rename the files whose names are refused, then \"put\" them or their folder again.";
    if (needsTarget) advice << "\"put\" again what has lost its target folder in the cloud, unless you have done so.";
    if (isGoneFromFolder)
        advice << "\"put\" a folder again, and files that aren't in it any more are taken off the list.";
    if (isElsewhere) advice << adviceOnCards();
    if (canStart) advice << quotedCommand("start") + " goes on with what is paused or has failed.";
    if (canClear) advice << quotedCommand("clear") + " takes off the list what has failed, was interrupted or stopped.";
    lists[FailedKey] = failed;
    lists[AdviceKey] = advice;
}

QStringList tasklist::failed(const QJsonObject& lists) {
    QStringList lines;
    for (const QJsonValue& why : lists[FailedKey].toArray()) lines << "       failed      " + why.toString();
    return lines;
}

QStringList tasklist::finished(const QJsonObject& lists) {
    return rowsOf(lists[keyOf(FinishedList)].toObject(), true) + stoppedRowsOf(lists[StoppedKey].toObject());
}

QStringList tasklist::advice(const QJsonObject& lists) {
    // A missing key means that nameFailed() hasn't run. If it ran and found nothing to advise, the
    // array is empty and so is the result.
    if (!lists.contains(AdviceKey)) return {quotedCommand("tasks") + " says what is missing."};
    QStringList lines;
    for (const QJsonValue& line : lists[AdviceKey].toArray()) lines << line.toString();
    return lines;
}

QString tasklist::adviceOnCards() {
    return "What isn't here any more may be on another memory card, or on a disk that isn't mounted. If it isn't, " +
           quotedCommand("clear") + " takes it off the list.";
}

int tasklist::percent(const QJsonObject& lists, ListType kind) {
    const QString text = lists[keyOf(kind)].toObject()["progress"].toString();
    // Cuts off the last character, the sign in "45.9%", and drops the fraction, which gives 45. An
    // empty text has nothing to cut, as chopped() mustn't get more than the length, and gives 0.
    return int(text.chopped(text.isEmpty() ? 0 : 1).toDouble());
}
