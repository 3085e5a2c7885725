#include "service/backend.h"

namespace cloudservice {

QString Backend::downloadAddress(const ContentPtr& content, const QString& name, bool secure, bool takesLogin,
                                 int seconds) {
    Address address{Address::Kind::Download};
    address.content = content;
    address.takesLogin = takesLogin;
    return addresses.issue(base(secure), name, address, seconds);
}

QString Backend::partAddress(const Upload& upload, int part, bool cdn, bool secure) {
    Address address{Address::Kind::Part};
    address.upload = upload.id;
    address.part = part;
    address.isCdn = cdn;
    return addresses.issue(base(secure), QString("%1/%2").arg(upload.fileId).arg(part), address);
}

QString Backend::wholeAddress(const Upload& upload, bool secure) {
    Address address{Address::Kind::Whole};
    address.upload = upload.id;
    return addresses.issue(base(secure), upload.fileId, address);
}

}  // namespace cloudservice
