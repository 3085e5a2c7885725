#pragma once
// Gets the addresses of downloads by the PDS API. The same request tells the content's size and hash.
#include <functional>

#include "disk/downloadrun.h"
#include "net/pds/cloudnetpdsbase.h"

class PdsOrigin : public DownloadOrigin {
public:
    using Client = QSharedPointer<CloudNetPDSBase>;
    using Login = std::function<Client(qint64& code)>;  // returns a new client, or null and the reason

    PdsOrigin(int space, Login login) : m_space(space), m_login(std::move(login)) {}

    void begin() override { m_client.reset(); }
    qint64 connect() override;
    qint64 find(const CloudFile& file, QString& url, DownloadSource& source) override;

private:
    const int m_space;
    const Login m_login;
    Client m_client;
};
