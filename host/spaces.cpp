/*
 * Maps the words a user types for a space to the drive classes. The table `kinds` drives the help
 * text, the list of the account's spaces and openDrive(), so a new row shows up in all three.
 * placeIn() separates a space from a path, and copyItem() uses both to open source and target and
 * then picks the method that fits the pair.
 */
#include "host/spaces.h"

#include "account/accountmanager.h"
#include "host/classicdrive.h"
#include "host/failure.h"
#include "host/mounteddrive.h"
#include "host/personaldrive.h"
#include "host/safebox.h"
#include "host/spacedrive.h"
#include "host/terminal.h"

namespace {

using Drive = std::unique_ptr<RemoteDrive>;

struct Kind {
    const char* word;
    const char* title;
    const char* module;  // an account has such a space if it has a route for this module; null: all accounts have it
    int sharedType;      // FamilySpace or GroupSpace: an account can have several of these; 0 for other kinds
    Drive (*open)(const QString& name);
};

// The order here is the order in which users see the kinds. Opening the safe box asks for its
// password, so code that only lists spaces must not call open().
const Kind kinds[] = {
    {"personal", "Personal disk", "personal", 0,
     [](const QString&) -> Drive { return std::make_unique<PersonalDrive>(); }},
    {"family", "Family", "family", FamilySpace,
     [](const QString& name) -> Drive { return std::make_unique<SpaceDrive>(FamilySpace, name); }},
    {"group", "Group", "shareGroup", GroupSpace,
     [](const QString& name) -> Drive { return std::make_unique<SpaceDrive>(GroupSpace, name); }},
    {"mount", "Mounted drive", "mount", 0, [](const QString&) -> Drive { return std::make_unique<MountedDrive>(); }},
    {"classic", "Personal disk, older API", nullptr, 0,
     [](const QString&) -> Drive { return std::make_unique<ClassicDrive>(); }},
    {"safe", "Safe box", nullptr, 0,
     [](const QString&) -> Drive { return std::make_unique<PersonalDrive>(openSafeBox()); }},
};

bool isThere(const Kind& kind) {
    RouterAddr route;
    return !kind.module || AccountManager::instance()->getModuleHostFromUserDomain(kind.module, route);
}

}  // namespace

QString spaceWords() {
    QStringList words;
    for (const Kind& kind : kinds) words << QString(kind.word) + (kind.sharedType ? ":NAME" : "");
    return words.join(", ");
}

// Returns one line for each space, with the word that opens it. A family or group adds a line for
// each one the account is in, and none if there are none.
QStringList spacesOfAccount() {
    QStringList lines;
    const auto add = [&](const QString& title, const QString& word) {
        lines << QStringLiteral("%1  %2").arg(title, -24).arg(shellWord(word));
    };
    for (const Kind& kind : kinds) {
        if (!isThere(kind)) continue;
        if (!kind.sharedType) add(kind.title, kind.word);
        const auto shared = kind.sharedType ? SpaceDrive::all(kind.sharedType) : QMap<QString, RemoteDrive::Item>();
        for (auto space = shared.begin(); space != shared.end(); ++space) {
            const QString name = (*space)->getname();
            // If the key is an id, the name joins the title, so the user can tell which space it
            // is: two families "Home" with the ids 11 and 12 give "Family Home" with family:11 and
            // with family:12.
            const bool isShown = name.isEmpty() || name == space.key();
            add(kind.title + (isShown ? QString() : ' ' + name), kind.word + (':' + space.key()));
        }
    }
    return lines;
}

std::unique_ptr<RemoteDrive> openDrive(const QString& space) {
    // Only the first colon separates, so "family:A:B" opens the family "A:B".
    const QString word = space.section(':', 0, 0), name = space.section(':', 1);
    for (const Kind& kind : kinds) {
        // A name must be there exactly when the kind is shared: "family" and "personal:x" both end
        // in the Failure below.
        if (word == kind.word && name.isEmpty() == !kind.sharedType) return kind.open(name);
    }
    throw Failure{Failure::BadUsage,
                  QStringLiteral("There is no space \"%1\", only %2").arg(space, spaceWords()),
                  {quotedCommand("spaces") + " shows yours."}};
}

// "family:Home:/Pictures" gives the space "family:Home" and the path "/Pictures". Words that start
// with a slash, or have no ":/", are a path in `space`. The first ":/" can be taken because all()
// gives no name containing one as a key.
Place placeIn(const QString& space, const QString& words) {
    const int split = words.startsWith('/') ? -1 : words.indexOf(":/");
    return split < 0 ? Place{space, words} : Place{words.left(split), words.mid(split + 1)};
}

void copyItem(const QString& space, const QString& from, const QString& to) {
    const Place place = placeIn(space, to);
    // Comes before openDrive(), which would ask for the password only to refuse afterwards.
    if (space == "safe" || place.space == "safe")
        throw Failure{Failure::General, "The service doesn't copy into the safe box or out of it."};
    const auto source = openDrive(space);
    const auto target = openDrive(place.space);
    if ((source->keeper() == TaskKeeper::Mounted) != (target->keeper() == TaskKeeper::Mounted))
        throw Failure{Failure::General, "The service doesn't copy onto the mounted drive or from it."};
    const RemoteDrive::Item item = source->find(from), folder = target->findFolder(place.path);
    // Paths can be compared only within one space; the same path in another space is a different
    // folder.
    if (place.space == space) RemoteDrive::refuseBelowItself(item, from, place.path);

    const auto* const sharedSource = dynamic_cast<const SpaceDrive*>(source.get());
    const auto* const sharedTarget = dynamic_cast<const SpaceDrive*>(target.get());
    // The pair of two shared spaces must be tested first, or the next line would send the item to
    // the personal disk.
    if (sharedSource && sharedTarget) return sharedTarget->copyFrom(*sharedSource, item, folder);
    if (sharedSource) return sharedSource->copyToDrive(item, folder);
    if (sharedTarget) return sharedTarget->copyFromDrive(item, folder);
    dynamic_cast<const PersonalDrive&>(*source).copyInto(item, folder);
}
