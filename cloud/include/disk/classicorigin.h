#pragma once
// Downloads by the classic API. An address may come with a second one, of a delivery network, which is tried first; what it
// leads to is told by listings only.
#include <functional>

#include "disk/downloadrun.h"
#include "net/classic/cloudnetbase.h"

class ClassicOrigin : public DownloadOrigin {
public:
    struct Drive {
        std::function<QSharedPointer<CloudNetBase>(qint64& code)> login;  // a new client, or null and why
        // The file as the service lists it now.
        std::function<qint64(const CloudFile& file, QSharedPointer<CloudFile>& now)> look;
        // The disk's own tasks: the host hears which address is in use, and how it went. Only they may have slices,
        // whose rows go by the keys of tasks.
        bool isOfDisk;
    };
    ClassicOrigin(const CloudFile& file, const Drive& drive);

    void begin() override;
    qint64 connect() override;
    qint64 find(const CloudFile& file, QString& url, DownloadSource& source) override;
    // Only a person's own files need the login, and only some addresses may have it. Slices would go without.
    QMap<QString, QString> headers(const QString& url) const override;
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
    // Of a file that the service doesn't describe any more: nobody knows whether earlier bytes are of the same content. So
    // it begins anew, and its bytes still have to be those that were listed.
    const QString m_ownRevision;
    QSharedPointer<CloudNetBase> m_client;
    int m_attempt = 0;
    bool m_isLarge = false;
    bool m_hasBoth = false;  // addresses
    bool m_hasLinkFailed = false;
    Link m_link;      // the last one that was given
    Link m_toldLink;  // of which the host has heard last
    bool m_hasArrived = false;
};
