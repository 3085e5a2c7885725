#include "host/spaces.h"

#include "host/classicdrive.h"
#include "host/failure.h"
#include "host/mounteddrive.h"
#include "host/personaldrive.h"
#include "host/safebox.h"
#include "host/spacedrive.h"

namespace {

using Drive = std::unique_ptr<RemoteDrive>;

struct Kind {
    const char* word;
    const char* argument;  // after a colon; empty for none
    Drive (*open)(const QString& name);
};

const Kind kinds[] = {
    {"personal", "", [](const QString&) -> Drive { return std::make_unique<PersonalDrive>(); }},
    {"family", "NAME", [](const QString& name) -> Drive { return std::make_unique<SpaceDrive>(FamilySpace, name); }},
    {"group", "NAME", [](const QString& name) -> Drive { return std::make_unique<SpaceDrive>(GroupSpace, name); }},
    {"mount", "", [](const QString&) -> Drive { return std::make_unique<MountedDrive>(); }},
    {"classic", "", [](const QString&) -> Drive { return std::make_unique<ClassicDrive>(); }},
    {"safe", "", [](const QString&) -> Drive { return std::make_unique<PersonalDrive>(openSafeBox()); }},
};

QString written(const Kind& kind) {
    return *kind.argument ? QStringLiteral("%1:%2").arg(kind.word, kind.argument) : QString(kind.word);
}

}  // namespace

QString spaceWords() {
    QStringList words;
    for (const Kind& kind : kinds) words << written(kind);
    return words.join(", ");
}

std::unique_ptr<RemoteDrive> openDrive(const QString& space) {
    const QString word = space.section(':', 0, 0), name = space.section(':', 1);
    for (const Kind& kind : kinds) {
        if (word == kind.word && name.isEmpty() == !*kind.argument) return kind.open(name);
    }
    throw Failure{Failure::BadUsage, QStringLiteral("There is no space \"%1\", only %2").arg(space, spaceWords())};
}

void copyItem(const QString& space, const QString& from, const QString& to) {
    const int split = to.indexOf(":/");
    if (space == "safe" || to.left(split) == "safe")
        throw Failure{Failure::General, "The service doesn't copy into the safe box or out of it."};
    const auto source = openDrive(space);
    const auto target = openDrive(split < 0 ? space : to.left(split));
    if ((source->keeper() == TaskKeeper::Mounted) != (target->keeper() == TaskKeeper::Mounted))
        throw Failure{Failure::General, "The service doesn't copy onto the mounted drive or from it."};
    const RemoteDrive::Item item = source->find(from), folder = target->findFolder(to.mid(split + 1));
    if (split < 0 || to.left(split) == space) RemoteDrive::refuseBelowItself(item, from, to.mid(split + 1));

    const auto* const sharedSource = dynamic_cast<const SpaceDrive*>(source.get());
    const auto* const sharedTarget = dynamic_cast<const SpaceDrive*>(target.get());
    if (sharedSource && sharedTarget) return sharedTarget->copyFrom(*sharedSource, item, folder);
    if (sharedSource) return sharedSource->copyToDrive(item, folder);
    if (sharedTarget) return sharedTarget->copyFromDrive(item, folder);
    dynamic_cast<const PersonalDrive&>(*source).copyInto(item, folder);
}
