#pragma once
// Downloads by the PDS API: one request tells the address, and size and hash of what it leads to.
#include <functional>

#include "disk/downloadrun.h"
#include "net/pds/cloudnetpdsbase.h"

class PdsOrigin : public DownloadOrigin {
public:
    using Client = QSharedPointer<CloudNetPDSBase>;
    using Login = std::function<Client(qint64& code)>;  // a new client, or null and why

    PdsOrigin(int space, Login login) : m_space(space), m_login(std::move(login)) {}

    void begin() override { m_client.reset(); }
    qint64 connect() override;
    qint64 find(const CloudFile& file, QString& url, DownloadSource& source) override;

private:
    const int m_space;
    const Login m_login;
    Client m_client;
};
