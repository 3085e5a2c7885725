#pragma once
// The skins of the host's pages: four that are built in, and festival skins that the service offers for a
// time and whose files come in a pack.
//
// The database's table of skins is the only truth; whatever reads and changes it does so in one transaction.
// Any thread may call anything. init() asks the service and fetches packs; it blocks until that is done and
// somebody is logged in, so the host's daily job runs it, one call at a time.
//
// In grey mode, which the service switches on, the pages are grey and nobody can choose a skin.
#include <QStringList>
#include <QVector>
#include <atomic>

#include "base/api.h"
#include "base/records/changeskininfo.h"
#include "core/singleton.h"

class CLOUD_API CloudSkinQuery : public Singleton<CloudSkinQuery> {
    friend class Singleton<CloudSkinQuery>;

public:
    static constexpr qint64 GreyMode = 521;  // refuses a choice

    // Brings the skins up to date and tells the pages (EventGreyStatus, EventSkinsChanged).
    void init();

    qint64 getSkinList(QVector<ChangeSkinInfo>& skins);     // adds those that can be chosen now; 0
    qint64 setH5Status(const QString& skinId, int unused);  // makes it the active one; 0, GreyMode or 1
    qint64 getGrayStatus() const;                           // as the pages know it; 0: not grey

    // Any file, in up to three tries; what is at the path stays until the new one is whole.
    qint64 downloadSkinPack(const QString& url, const QString& path);

protected:
    CloudSkinQuery() = default;
    virtual ~CloudSkinQuery() = default;

private:
    bool isGrey() const { return m_netGrayStatus != 0; }
    void applyGreyStatus();
    void tellPages(QStringList changedIds);

    static constexpr int Unknown = -1;
    std::atomic<int> m_grayStatus{Unknown};  // until the first cycle has ended, the stored one
    std::atomic<int> m_netGrayStatus{0};
};
