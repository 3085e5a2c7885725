#pragma once
// The groups on the PDS API. All that it offers there beside what every client can is to take copies of files from
// the personal drive, at whose address it is.
#include "base/api.h"
#include "net/pds/cloudnetpdsbase.h"

class CLOUD_API CloudGroupPDSNet : public CloudNetPDSBase {
public:
    explicit CloudGroupPDSNet(const QString& account);

    qint64 createAsyncTaks(const H5TransferContentsPDSParam&, QString& answer) override;
};
