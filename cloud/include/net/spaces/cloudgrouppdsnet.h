#pragma once
// The PDS API's client for groups. Beside the operations of every client, it can only copy files to or from a group.
// Its requests use the account's "personal" route. If there is none, they go to the general address for groups.
#include "base/api.h"
#include "net/pds/cloudnetpdsbase.h"

class CLOUD_API CloudGroupPDSNet : public CloudNetPDSBase {
public:
    explicit CloudGroupPDSNet(const QString& account);

    qint64 createAsyncTaks(const H5TransferContentsPDSParam&, QString& answer) override;
};
