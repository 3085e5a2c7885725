#pragma once
// A memory card that a test can exchange. While isCard is true, all local paths count as paths on the card, except
// those with "other disk" in them. For that, this file replaces functions of the system in the whole test program. They
// are weak, so that several sources can include it.
#include <dirent.h>
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <QByteArrayList>
#include <QDir>
#include <QTemporaryDir>
#include <atomic>
#include <cstring>

inline std::atomic<bool> isCard{false};
inline std::atomic<long> cardSystem{MSDOS_SUPER_MAGIC};  // the card's file system
inline std::atomic<const char*> listOfIds{"/dev/disk/by-uuid"};
// The lists of all cards. They are never deleted, because other threads may still read them.
inline QByteArrayList& listsOfIds = *new QByteArrayList;

extern "C" [[gnu::weak]] int statfs(const char* path, struct statfs* disk) noexcept {
    const int result = int(syscall(SYS_statfs, path, disk));
    if (!isCard || strstr(path, "other disk")) return result;
    disk->f_type = cardSystem;
    return 0;
}

extern "C" [[gnu::weak]] ssize_t readlinkat(int folder, const char* link, char* target, size_t size) noexcept {
    const bool isDevice = isCard && strncmp(link, "/sys/dev/block/", 15) == 0;
    return isDevice ? ssize_t(strlen(strcpy(target, "usb/sdb1"))) : syscall(SYS_readlinkat, folder, link, target, size);
}

extern "C" [[gnu::weak]] DIR* opendir(const char* path) {
    const char* const folder = strcmp(path, "/dev/disk/by-uuid") == 0 ? listOfIds.load() : path;
    const int open = ::open(folder, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    return open < 0 ? nullptr : fdopendir(open);
}

class MemoryCard {
public:
    explicit MemoryCard(const QString& id, long system = MSDOS_SUPER_MAGIC) {
        exchange(id);
        cardSystem = system;
        listsOfIds << QFile::encodeName(m_ids.path());
        listOfIds = listsOfIds.constLast().constData();
        isCard = true;
    }
    ~MemoryCard() { isCard = false; }
    MemoryCard(const MemoryCard&) = delete;
    MemoryCard& operator=(const MemoryCard&) = delete;

    // Puts a card with this id in the place of the former one. If the text is empty, the system doesn't know the id.
    void exchange(const QString& id) const {
        const QDir ids(m_ids.path());
        for (const QString& known : ids.entryList(QDir::AllEntries | QDir::System | QDir::NoDotAndDotDot))
            QFile::remove(ids.filePath(known));
        QFile::link("../../sda1", ids.filePath("0000-0001"));
        if (!id.isEmpty()) QFile::link("../../sdb1", ids.filePath(id));
    }

private:
    const QTemporaryDir m_ids;
};
