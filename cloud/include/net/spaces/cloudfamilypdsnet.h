#pragma once
// The PDS API's client for families. Beside the operations of every client, it can only copy files to or from a family.
// Such a request goes by the account's "personal" route, and fails without it.
#include "base/api.h"
#include "net/pds/cloudnetpdsbase.h"

class CLOUD_API CloudFamilyPDSNet : public CloudNetPDSBase {
public:
    explicit CloudFamilyPDSNet(const QString& account);

    qint64 createAsyncTaks(const H5TransferContentsPDSParam&, QString& answer) override;
};
