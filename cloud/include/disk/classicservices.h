#pragma once
// What the disk façade asks of the classic disk manager, which stands in a later room and installs itself here.
// Without it listings fail with an error, and everything else gives 1.
#include <QList>
#include <QSharedPointer>
#include <QString>
#include <QVector>

#include "base/api.h"
#include "base/records/cloudfolder.h"
#include "base/records/requests.h"
#include "core/port.h"

class CLOUD_API ClassicServices : public Port<ClassicServices> {
public:
    using Files = QVector<QSharedPointer<CloudFileBase>>;
    virtual ~ClassicServices() = default;

    virtual qint64 requestList(const H5fileListParam&, QList<QSharedPointer<CloudFileBase>>&, int& /*total*/,
                               QString& /*text*/) {
        return 1;
    }
    virtual qint64 requestListMember(const H5fileListParam&, QList<QSharedPointer<CloudFileBase>>&, int& /*total*/) {
        return 1;
    }
    virtual bool canListFolders() const { return false; }  // else the PDS manager lists the personal ones
    virtual qint64 refreshGeneralDir(QSharedPointer<CloudFolder>, Files&) { return 1; }
    virtual qint64 refreshDirGroupOrFamily(QSharedPointer<CloudFolder>, Files&) { return 1; }
    virtual qint64 getDownloadUrl(const CloudH5DownloadRequest&, QString& /*url*/) { return 1; }
    virtual qint64 deleteUploadTask(int /*id*/) { return 1; }
    virtual QString defaultStorageDir() { return {}; }  // empty: the façade's own
    virtual int setH5currentDirId(int /*userId*/, QString /*dirId*/, int /*type*/) { return 1; }

    // Web pages; the address that the browser opens.
    enum class Page { Login, Recycle, ChangePassword, Zavizo, AIWebchat };
    virtual int pageUrl(Page, int /*userId*/, QString& /*url*/) { return 1; }
    virtual int getShareUrl(int /*userId*/, const QString&, const QString&, const QString&, QString& /*url*/) {
        return 1;
    }

    // Pass-throughs of the pages.
    virtual int h5SafeBoxEncrypt(const QString&, QString&, int, QString) { return 1; }
    virtual int h5GetCloudDynamicEncryptPwd(const QString&, QString&, int) { return 1; }
    virtual int h5GetZvbEncryptPwd(const QString&, QString&) { return 1; }
    virtual int h5GetCloudDynamicAuthentication(const QString&, QString&) { return 1; }
    virtual int h5GetAccountLoginInfo(const QString&, QString&, qint64&) { return 1; }
    virtual int h5SetSafeBoxSession(const QString&, const QString&, const QString&, qint64) { return 1; }
    virtual int h5GetCloudDynmiacMd5Encrypt(const QString&, QString&, int) { return 1; }
    virtual int isSupportSim(const QString&) { return 1; }
    virtual int h5AesEncrypt(const QString&, QString&, const QByteArray&, const QByteArray&) { return 1; }
    virtual qint64 passthrough(QString, const QString&, const QString&, QString&, bool, bool) { return 1; }
    virtual qint64 albumpassthrough(QString, const QString&, const QString&, QString&, bool, bool) { return 1; }
};
