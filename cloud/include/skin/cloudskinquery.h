#pragma once
// The skins of the host's pages. Four are built in. The service offers others for a limited time, such as a festival;
// their files are downloaded as a pack.
//
// The database stores all skins and which one is active. Functions that choose a skin or store new ones lock the
// database until they are done.
//
// Any thread may call any function. init() takes long: it asks the service, downloads packs and may wait until a user
// has logged in. It must not run twice at the same time. CloudDiskManager::initSkin() calls it once a day.
//
// The service can switch on grey mode. Then the pages are grey, and the user can't choose a skin.
#include <QStringList>
#include <QVector>
#include <atomic>

#include "base/api.h"
#include "base/records/changeskininfo.h"
#include "core/singleton.h"

class CLOUD_API CloudSkinQuery : public Singleton<CloudSkinQuery> {
    friend class Singleton<CloudSkinQuery>;

public:
    static constexpr qint64 GreyMode = 521;  // setH5Status() returns this in grey mode

    // Updates the skins from the service and tells the host's pages (EventGreyStatus, EventSkinsChanged).
    void init();

    qint64 getSkinList(QVector<ChangeSkinInfo>& skins);     // adds all that the user can choose now; returns 0
    qint64 setH5Status(const QString& skinId, int unused);  // activates a skin; returns 0, GreyMode or 1
    qint64 getGrayStatus() const;                           // grey mode at the end of the last init(); 0: off

    // Downloads any file, with up to three tries. An existing file at path is replaced only when the new one is
    // complete.
    qint64 downloadSkinPack(const QString& url, const QString& path);

protected:
    CloudSkinQuery() = default;
    virtual ~CloudSkinQuery() = default;

private:
    bool isGrey() const { return m_netGrayStatus != 0; }
    void applyGreyStatus();
    void tellPages(QStringList changedIds);

    static constexpr int Unknown = -1;
    std::atomic<int> m_grayStatus{Unknown};  // grey mode at the end of the last init(); Unknown before the first
    std::atomic<int> m_netGrayStatus{0};     // grey mode by the service's last answer; 0: off
};
extern template class Singleton<CloudSkinQuery>;
