#pragma once
// The skins that the service offers to its clients' pages, and whether those are to be grey. Thread-safe.
#include <QByteArray>
#include <QString>
#include <QVector>
#include <atomic>
#include <mutex>

// As the skin configuration tells it, with the pack's bytes. Times are local.
struct OfferedSkin {
    int id = 0;
    QString name;
    QByteArray pack;  // an archive with a folder of the skin's name
    quint64 version = 1;
    int status = 1;  // in service
    QString startTime = "2000-01-01 00:00:00", endTime = "2999-12-31 23:59:59";
    QString md5 = {};  // empty: the pack's own
};

namespace cloudservice {

class Skins {
public:
    static constexpr char Folder[] = "/skinpack/";  // where the packs are

    // In place of the one with the same id.
    void offer(const OfferedSkin& skin) {
        std::lock_guard lock(mutex);
        for (OfferedSkin& known : skins) {
            if (known.id != skin.id) continue;
            known = skin;
            return;
        }
        skins += skin;
    }
    QVector<OfferedSkin> all() const {
        std::lock_guard lock(mutex);
        return skins;
    }

    void setGreyStatus(int status) { grey = status; }
    int greyStatus() const { return grey; }

private:
    mutable std::mutex mutex;  // guards the skins
    QVector<OfferedSkin> skins;
    std::atomic<int> grey{0};
};

}  // namespace cloudservice
