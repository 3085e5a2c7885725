/*
 * Stops "put" and "get" before any transfer if their last name has two meanings, and builds the
 * commands that the user can type instead. The two checks look for the name on the side where it
 * would be a source, then work out how to write it as a target. unclear() turns both readings into
 * a Failure, using commandText() for the wording.
 */
#include "host/whereto.h"

#include <QDir>

#include "base/mapped.h"
#include "base/results.h"
#include "host/failure.h"
#include "host/localcopies.h"
#include "host/spaces.h"
#include "host/terminal.h"
#include "platform/directory.h"

QString commandText(const Options& options, const QString& verb, const QStringList& names) {
    // Seven names are shown in full. Of nine, a to i, the text keeps a to e, then "...", then h
    // and i.
    constexpr int First = 5, Last = 2;
    const std::pair<QString, QString> given[] = {{"--config", options.configFile},
                                                 {"--account", options.account},
                                                 {"--space", options.space == "personal" ? "" : options.space}};
    QStringList words;
    for (const auto& [option, value] : given)
        if (!value.isEmpty()) words << option << value;
    words << verb;
    // Without "--", a name such as "-x" would be read as an option when the command is typed
    // again.
    if (std::any_of(names.begin(), names.end(), [](const QString& name) { return name.startsWith('-'); }))
        words << "--";
    if (names.size() <= First + Last)
        words << names;
    else
        words << names.mid(0, First) << "..." << names.mid(names.size() - Last);
    return programName() + ' ' + mapped<QStringList>(words, shellWord).join(' ');
}

namespace {

// In "put a b", the last name can mean one more file to transfer, or the target folder. If both exist, users have to
// say which they mean:
struct Readings {
    QString forAll;  // to transfer b, too, they add this target: "/" or "."
    QString place;   // to make b the target, they type this path instead; empty if there is no such folder
};

Failure unclear(const Options& options, const QString& verb, const QStringList& names, const Readings& readings,
                const QString& otherwise) {
    const QStringList others = names.mid(0, names.size() - 1);
    QStringList help{"To " + verb +
                     " all of them: " + commandText(options, verb, names + QStringList(readings.forAll))};
    // Without a folder to offer, only one reading can be typed, so the message says what is
    // missing instead.
    if (readings.place.isEmpty()) return {Failure::General, otherwise, help};
    help << "To " + verb + " the others into it: " + commandText(options, verb, others + QStringList(readings.place));
    return {Failure::General, names.last() + " is here and in the cloud.", help};
}

}  // namespace

void refuseMissing(const QStringList& paths) {
    for (const QString& path : paths) {
        // A link whose target is gone is neither file nor folder, so it is refused too.
        const QFileInfo local(QDir::cleanPath(QFileInfo(path).absoluteFilePath()));
        if (local.isFile() || local.isDir()) continue;
        throw isIllegible(path) ? Failure::of(result::NameInvalid, path, ErrOpUpload)
                                : Failure{Failure::General, "There is no file or folder " + path + " here."};
    }
}

void refuseUnclearPut(const Options& options, const QStringList& names) {
    const QString last = names.last(), path = RemoteDrive::fullPath(last);
    // The root can only be the target. The local check comes before the drive is opened, so a name
    // that isn't here costs no request.
    if (path == "/" || !localcopies::isTaken(last)) return;
    const RemoteDrive::Item there = openDrive(options.space)->lookUp(last);
    QString place;
    // If the full cloud path exists locally as well, typing it would be just as unclear; the space
    // in front, as in "personal:/Trips", tells them apart.
    if (there && RemoteDrive::isFolder(there)) place = localcopies::isTaken(path) ? options.space + ':' + path : path;
    throw unclear(options, "put", names, {"/", place}, last + " is here, but the cloud has no folder " + path);
}

void refuseUnclearGet(const Options& options, const RemoteDrive& drive, const QStringList& names) {
    const QString last = names.last();
    if (RemoteDrive::fullPath(last) == "/" || !drive.lookUp(last)) return;
    QString place;
    // Both spellings still name the same local folder: "Trips" becomes "./Trips", and "/tmp/Trips"
    // becomes "/tmp/Trips/.".
    if (QFileInfo(last).isDir()) place = QDir::isRelativePath(last) ? "./" + last : last + "/.";
    throw unclear(options, "get", names, {".", place}, "There is no folder \"" + last + "\" here.");
}
