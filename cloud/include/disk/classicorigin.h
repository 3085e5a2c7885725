#pragma once
// Gets the addresses of downloads by the classic API. The service may give a second address, of a delivery network
// (CDN), which is tried first. The file's size and digest don't come with the addresses, but from a listing. That may
// be old, so in some cases find() looks the file up again.
#include <functional>

#include "disk/downloadrun.h"
#include "net/classic/cloudnetbase.h"

class ClassicOrigin : public DownloadOrigin {
public:
    struct Drive {
        // Returns a new client that is logged in, or null; `code` then tells why.
        std::function<QSharedPointer<CloudNetBase>(qint64& code)> login;
        // Asks what the service knows about the file now.
        std::function<qint64(const CloudFile& file, QSharedPointer<CloudFile>& now)> look;
        // False for the classic tree. Then files aren't downloaded in slices, and the host isn't told which address is
        // in use and whether it works.
        bool isOfDisk;
    };
    ClassicOrigin(const CloudFile& file, const Drive& drive);

    void begin() override;
    qint64 connect() override;
    qint64 find(const CloudFile& file, QString& url, DownloadSource& source) override;
    // These include the login, unless the file is in a shared space or net::mayCarryLogin() refuses the address.
    QMap<QString, QString> headers(const QString& url) const override;
    // Requests for slices are sent without a login. Outside of families and groups the service may need one.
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
    qint64 lookAgain(const CloudFile& file, DownloadSource& source) const;
    void tell(const CloudFile& file, State state) const;

    const Drive m_drive;
    const bool m_isShared;
    // Stands for the file's revision if the service can't tell it any more. It is new in each run, so bytes of earlier
    // runs seem to be of another revision. Then the download normally begins again.
    const QString m_ownRevision;
    QSharedPointer<CloudNetBase> m_client;
    int m_attempt = 0;
    bool m_isLarge = false;
    bool m_hasBoth = false;  // the service has given two addresses: its own and one of the CDN
    bool m_hasLinkFailed = false;
    Link m_link;      // the last one that find() has returned
    Link m_toldLink;  // the last one that the host was told
    bool m_hasArrived = false;
};
