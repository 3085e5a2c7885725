#pragma once
// The skins that the service offers for the clients' pages, and whether these pages must be grey. Thread-safe.
#include <QByteArray>
#include <QString>
#include <QVector>
#include <atomic>
#include <mutex>

// A skin as the service describes it to clients, and the bytes of its pack. Times are local.
struct OfferedSkin {
    int id = 0;
    QString name;
    QByteArray pack;  // a zip archive with one folder, which has the skin's name
    quint64 version = 1;
    int status = 1;  // users can only choose skins with status 1
    QString startTime = "2000-01-01 00:00:00", endTime = "2999-12-31 23:59:59";
    QString md5 = {};  // sent to clients as the pack's MD5; if empty, they get the real one
};

namespace cloudservice {

class Skins {
public:
    static constexpr char Folder[] = "/skinpack/";  // path of the addresses from which clients download packs

    // Adds a skin, or replaces the one with the same id.
    void offer(const OfferedSkin& skin) {
        std::lock_guard lock(m_mutex);
        for (OfferedSkin& known : m_skins) {
            if (known.id != skin.id) continue;
            known = skin;
            return;
        }
        m_skins += skin;
    }
    QVector<OfferedSkin> all() const {
        std::lock_guard lock(m_mutex);
        return m_skins;
    }

    void setGreyStatus(int status) { m_grey = status; }
    int greyStatus() const { return m_grey; }

private:
    mutable std::mutex m_mutex;  // guards m_skins
    QVector<OfferedSkin> m_skins;
    std::atomic<int> m_grey{0};
};

}  // namespace cloudservice
