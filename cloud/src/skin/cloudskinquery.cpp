#include "skin/cloudskinquery.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QDir>
#include <QSaveFile>
#include <algorithm>

#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "base/async/processend.h"
#include "base/host/hooks.h"
#include "base/log.h"
#include "base/text/redact.h"
#include "db/clouddiskdb.h"
#include "net/filetransfer.h"
#include "net/resultcodes.h"
#include "platform/filetruth.h"
#include "skinpack.h"
#include "skinservice.h"

template class Singleton<CloudSkinQuery>;

namespace {

using Skins = QVector<ChangeSkinInfo>;

const char* const Grey = "cx000";
const char* const Classic = "cx001";
constexpr int DownloadTries = 3;
constexpr qint64 AnySize = std::numeric_limits<qint64>::max();
constexpr qint64 LargestConfig = 1 << 20;

CloudDiskDb& db() { return *Singleton<CloudDiskDb>::instance(); }

// ---- facts about a skin ----

Skins builtInSkins() {
    const auto skin = [](const char* id, const char* name, int h5State, const char* path) {
        ChangeSkinInfo skin;
        skin.skinId = id;
        skin.skinName = QString::fromUtf8(name);
        skin.h5State = h5State;
        skin.skinPath = path;
        skin.isPush = skin.isZipComplete = 1;
        return skin;
    };
    return {skin(Grey, "Gray", 0, ""), skin(Classic, "经典", 1, "@images/skin/classic_skin.png"),
            skin("cx002", "瑞雪兆丰年", 0, "@images/skin/spring_festival_skin.png"),
            skin("cx003", "春意盎然", 0, "@images/skin/springtime_skin.png")};
}

bool isBuiltIn(const ChangeSkinInfo& skin) { return skin.skinId.contains("cx"); }

// Returns true between the skin's start and end time, which are local times. Returns false if one of them can't be
// read.
bool isInItsTime(const ChangeSkinInfo& skin) {
    const auto time = [](const QString& text) { return QDateTime::fromString(text, "yyyy-MM-dd HH:mm:ss"); };
    const QDateTime start = time(skin.startTime), end = time(skin.endTime);
    const qint64 now = QDateTime::currentSecsSinceEpoch();
    return start.isValid() && end.isValid() && start.toSecsSinceEpoch() <= now && now <= end.toSecsSinceEpoch();
}

bool canBeChosen(const ChangeSkinInfo& skin) {
    return isBuiltIn(skin) ? skin.skinId != Grey : skin.serviceState == 1 && isInItsTime(skin);
}

template <class List>
auto find(List& skins, const QString& id) {
    return std::find_if(skins.begin(), skins.end(), [&](const ChangeSkinInfo& skin) { return skin.skinId == id; });
}

// ---- the skins in the database ----

Skins allSkins() {
    const auto lock = db().hold();  // otherwise two threads could both store the built-in skins
    Skins skins;
    const bool isRead = db().fetchChangeSkinInfo(skins);
    if (!skins.isEmpty()) return skins;
    if (isRead && db().addChangeSkinInfo(builtInSkins())) db().fetchChangeSkinInfo(skins);
    return skins.isEmpty() ? builtInSkins() : skins;  // built-in skins work without the database
}

bool activate(const QStringList& ids) {
    DbTransaction together(db());
    for (const ChangeSkinInfo& skin : allSkins()) {
        const int state = ids.contains(skin.skinId);
        if (skin.h5State != state && !db().modifyChangeSkinStatus(skin.skinId, state)) return false;
    }
    return together.commit();
}

// Returns true if the stored skin must be updated from the offer. While its pack isn't downloaded, a new address counts
// as a change, too: the old one may have expired. An offer's isZipComplete means that the skin needs no pack.
bool hasChanged(const ChangeSkinInfo& known, const ChangeSkinInfo& offer) {
    const bool isNewPack = known.skinUrl != offer.skinUrl || known.skinMd5 != offer.skinMd5;
    const bool isFirstPack = known.skinUrl.isEmpty() && !offer.skinUrl.isEmpty();
    return known.serviceState != offer.serviceState || known.skinVersion != offer.skinVersion || isFirstPack ||
           (!known.isZipComplete && (isNewPack || offer.isZipComplete));
}

// The pages show a skin's old files until its new pack is downloaded. If the skin gets a new name, they look for the
// files under that name, so this renames the folder.
void keepFiles(const ChangeSkinInfo& known, const QString& newName) {
    if (known.skinPath.isEmpty() || isBuiltIn(known) || !skinpack::isFolderName(known.skinName)) return;
    QDir folder(known.skinPath);
    if (folder.exists(known.skinName) && !folder.exists(newName) && !folder.rename(known.skinName, newName))
        CLOUD_LOG(level::critical) << " the files of a skin can't get its new name, skinId = " << known.skinId;
}

// Stores the skins that the service offers. Returns the ids of those that are new or changed, or that the pages haven't
// been told about yet.
QStringList merge(const Skins& offers) {
    QStringList unknownToPages;
    QVector<QPair<ChangeSkinInfo, QString>> changed;  // each with its old name
    DbTransaction together(db());
    Skins skins = allSkins();
    for (ChangeSkinInfo offer : offers) {
        offer.isZipComplete = offer.skinUrl.isEmpty();
        if (!skinpack::isFolderName(offer.skinName)) {
            CLOUD_LOG(level::critical) << " a skin's name is no folder's, skinId = " << offer.skinId;
            continue;
        }
        const auto known = find(skins, offer.skinId);
        if (known == skins.end()) {
            db().addChangeSkinInfo(offer);
            skins += offer;
        } else if (hasChanged(*known, offer)) {
            keepFiles(*known, offer.skinName);
            offer.Id = known->Id;
            offer.h5State = known->h5State;
            offer.skinPath = known->skinPath;
            offer.configInfo = known->configInfo;
            changed.append({offer, known->skinName});
            db().modifyChangeSkinInfoBarringh5Status(offer);
            *known = offer;
        } else if (known->isPush) {
            continue;
        }
        unknownToPages += offer.skinId;
    }
    // If the changes can't be stored, the database keeps the old names. Then the folders get their old names back, too.
    if (!together.commit())
        for (const auto& [skin, oldName] : qAsConst(changed)) keepFiles(skin, oldName);
    return unknownToPages;
}

// ---- packs ----

bool isFinal(qint64 code) {
    return code == net::Success || code == net::StopRequested || code == net::LocalFileChanged ||
           code == result::DiskWriteFailed || code == result::NoRoomForFile;
}

qint64 download(const QString& url, const QString& path, qint64 largest) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    const net::TransferTarget target{url,
                                     {{"Content-Type", "application/octet-stream"},
                                      {"Accept", "*/*"},
                                      {"Accept-Encoding", "*"},
                                      {"x-zuzedi-channelSrc", config.channel},
                                      {"x-DeviceInfo", config.deviceInfo},
                                      {"x-MM-Source", config.source}},
                                     {},
                                     {}};
    const auto limit = [&](qint64 done, qint64 total, qint64) -> int {
        return qMax(done, total) > largest ? result::NoRoomForFile : result::Success;
    };
    QSaveFile file(path);
    if (!file.open(QIODevice::WriteOnly)) return result::DiskWriteFailed;
    qint64 code = net::Failed;
    for (int number = 0; number < DownloadTries && !isFinal(code); ++number) {
        CLOUD_LOG(level::info) << "download url, loop times = " << number << ", url = " << urlForLog(url);
        if (!file.resize(0) || !file.seek(0)) return result::DiskWriteFailed;
        code = net::download(target, 0, file, limit);
        if (code != net::Success)
            CLOUD_LOG(level::warning) << " is error, download again, err = " << code << " errTimes = " << number;
    }
    if (code == net::Success && !commitWhole(file)) return result::DiskWriteFailed;
    return code;
}

QString readConfig(const ChangeSkinInfo& skin, const QString& folder) {
    QFile file(folder + "/" + skin.skinName + "/Color.json");
    if (file.open(QIODevice::ReadOnly)) return QString::fromUtf8(file.read(LargestConfig));
    CLOUD_LOG(level::critical) << "read file err = " << file.errorString() << ", skinId = " << skin.skinId;
    return skin.configInfo;
}

void fetchMissingPacks() {
    const QString program = QCoreApplication::applicationDirPath();  // empty without an application object
    const QString home = program + "/skinres", packs = home + "/skinpack";
    if (program.isEmpty() || !QDir().mkpath(packs)) {
        CLOUD_LOG(level::critical) << " there is no folder for skins, path = " << packs;
        return;
    }
    for (const ChangeSkinInfo& skin : allSkins()) {
        const bool hasSafeNames = skinpack::isFolderName(skin.skinId) && skinpack::isFolderName(skin.skinName);
        if (skin.isZipComplete || !hasSafeNames) continue;
        const QString pack = packs + "/" + skin.skinId, folder = home + "/" + skin.skinId;
        if (download(skin.skinUrl, pack, skinpack::LargestPack) != net::Success ||
            !skinpack::unpack(pack, skin.skinMd5, folder))
            continue;
        db().modifyChangeSkinZipComplete(skin.skinId, folder, 1, readConfig(skin, folder));
    }
}

// Waits until a user has logged in. Returns false if the process ends first.
bool waitForLogin() {
    using namespace std::chrono_literals;
    const auto isLoggedIn = [] { return !AccountManager::instance()->getCurrentAccount().isEmpty(); };
    if (isLoggedIn()) return true;
    while (!isLoggedIn())
        if (!ProcessEnd::sleep(1s)) return false;
    return ProcessEnd::sleep(3s);  // the pages need a moment to open after the login
}

}  // namespace

// ---- what the pages ask ----

qint64 CloudSkinQuery::getSkinList(QVector<ChangeSkinInfo>& skins) {
    // Without the lock, the user could choose a skin now, and setH5Status() below would replace it.
    const auto lock = db().hold();
    Skins offered = allSkins();
    offered.erase(std::remove_if(offered.begin(), offered.end(), std::not_fn(canBeChosen)), offered.end());
    const bool hasActive =
        std::any_of(offered.begin(), offered.end(), [](const auto& skin) { return skin.h5State != 0; });
    if (!hasActive && !offered.isEmpty()) {
        offered.first().h5State = 1;
        setH5Status(offered.first().skinId, 1);
    }
    skins += offered;
    return net::Success;
}

qint64 CloudSkinQuery::setH5Status(const QString& skinId, int) {
    // applyGreyStatus() has to wait until this transaction ends. Otherwise, if grey mode begins now, the user's choice
    // could replace the grey skin.
    DbTransaction together(db());
    if (isGrey()) return GreyMode;
    const Skins skins = allSkins();
    if (find(skins, skinId) == skins.end() || !activate({skinId})) return net::Failed;
    return together.commit() ? net::Success : net::Failed;
}

qint64 CloudSkinQuery::getGrayStatus() const {
    if (m_grayStatus != Unknown) return m_grayStatus;
    const Skins skins = allSkins();
    const auto grey = find(skins, Grey);
    return grey == skins.end() ? 0 : grey->h5State;
}

qint64 CloudSkinQuery::downloadSkinPack(const QString& url, const QString& path) {
    return download(url, path, AnySize);
}

// ---- init(), which runs once a day ----

void CloudSkinQuery::init() {
    Skins offers;  // used even if querySkins() fails: an answer with an error code can have skins, too
    skinservice::querySkins(AccountManager::instance()->getCurrentAccount(), offers);
    m_grayStatus = int(getGrayStatus());
    int status = 0;
    if (skinservice::queryGreyStatus(status) == net::Success) m_netGrayStatus = status;
    applyGreyStatus();
    const QStringList changed = merge(offers);
    fetchMissingPacks();
    if (!isGrey()) {
        if (!waitForLogin()) return;
        tellPages(changed);
    }
    m_grayStatus = m_netGrayStatus.load();
}

void CloudSkinQuery::applyGreyStatus() {
    if (!isGrey()) {
        db().modifyChangeSkinStatus(Grey, 0);
        return;
    }
    activate({Grey, Classic});
    int hasChanged = m_grayStatus != m_netGrayStatus;
    ExecNotify(NotifyGeneral, EventGreyStatus, &hasChanged);
}

void CloudSkinQuery::tellPages(QStringList changedIds) {
    const auto isExpired = [](const ChangeSkinInfo& skin) {
        return skin.h5State != 0 && !isBuiltIn(skin) && !isInItsTime(skin);
    };
    const auto isAlternative = [&](const ChangeSkinInfo& skin) {
        return changedIds.contains(skin.skinId) && skin.h5State == 0 && isInItsTime(skin);
    };
    // Without the lock, the user could choose a skin now, and setH5Status() below would replace it.
    auto lock = db().hold();
    Skins skins = allSkins();
    const bool lacksSkin = m_grayStatus != 0 || std::any_of(skins.begin(), skins.end(), isExpired);
    if (lacksSkin && std::none_of(skins.begin(), skins.end(), isAlternative)) {
        setH5Status(Classic, 1);
        changedIds += Classic;
        skins = allSkins();
    }
    lock.unlock();

    Skins changed;
    for (const QString& id : qAsConst(changedIds)) {
        const auto skin = find(skins, id);
        if (skin == skins.end()) continue;
        changed += *skin;
        // isPush means that the pages know the skin. It stays 0 until the files are there, so that a later init() tells
        // the pages again.
        if (skin->isZipComplete) db().modifyChangeSkinIsPush(id, 1);
    }
    ChangeSkinInfo greyOff;
    greyOff.skinId = Grey;
    greyOff.skinName = "Gray";
    changed += greyOff;
    ExecNotify(NotifyGeneral, EventSkinsChanged, &changed);
}
