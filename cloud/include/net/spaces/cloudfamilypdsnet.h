#pragma once
// The families on the PDS API. All that it offers there beside what every client can is to take copies of files
// from the personal drive, whose own address does it.
#include "base/api.h"
#include "net/pds/cloudnetpdsbase.h"

class CLOUD_API CloudFamilyPDSNet : public CloudNetPDSBase {
public:
    explicit CloudFamilyPDSNet(const QString& account);

    qint64 createAsyncTaks(const H5TransferContentsPDSParam&, QString& answer) override;
};
