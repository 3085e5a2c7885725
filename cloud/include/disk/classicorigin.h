#pragma once
// Gets the addresses of downloads by the classic API. The service may give a second address, of a delivery network
// (CDN), which is tried first. Size and digest of the content are known from listings only.
#include <functional>

#include "disk/downloadrun.h"
#include "net/classic/cloudnetbase.h"

class ClassicOrigin : public DownloadOrigin {
public:
    struct Drive {
        std::function<QSharedPointer<CloudNetBase>(qint64& code)> login;  // a new client, or null and why
        // Asks what the service knows about the file now.
        std::function<qint64(const CloudFile& file, QSharedPointer<CloudFile>& now)> look;
        // False for the classic tree. Then there are no slices, because their rows need keys of the disk's tasks. And
        // the host isn't told which address is in use and whether it works.
        bool isOfDisk;
    };
    ClassicOrigin(const CloudFile& file, const Drive& drive);

    void begin() override;
    qint64 connect() override;
    qint64 find(const CloudFile& file, QString& url, DownloadSource& source) override;
    // These include the login, unless the file is in a shared space or net::mayCarryLogin() refuses the address.
    QMap<QString, QString> headers(const QString& url) const override;
    // Requests for slices have no login, so only files of shared spaces can have slices.
    bool allowsSlices() const override { return m_isShared && m_drive.isOfDisk; }
    int mostFetches() const override;
    bool hasOtherAddress() const override { return m_hasBoth && m_link.isCdn; }
    void hasFailed(qint64 code) override;
    void begins(const CloudFile& file) override;
    void hasArrived(const CloudFile& file) override;
    void end(const CloudFile& file, qint64 code) override;

private:
    enum class State { Begins, Succeeded, Failed };
    struct Link {
        QString url;
        bool isCdn = false;
    };
    qint64 lookAnew(const CloudFile& file, DownloadSource& source) const;
    void tell(const CloudFile& file, State state) const;

    const Drive m_drive;
    const bool m_isShared;
    // Stands for the file's revision if the service no longer describes the file. Each run has another one, so the
    // bytes of earlier runs aren't used. The content must still have the digest from the listing.
    const QString m_ownRevision;
    QSharedPointer<CloudNetBase> m_client;
    int m_attempt = 0;
    bool m_isLarge = false;
    bool m_hasBoth = false;  // the service has given both addresses
    bool m_hasLinkFailed = false;
    Link m_link;      // the last one that find() has returned
    Link m_toldLink;  // the last one that the host was told
    bool m_hasArrived = false;
};
