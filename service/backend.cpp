#include "service/backend.h"

namespace cloudservice {

void Backend::requireRoom(const Account& account, const Space& space, qint64 size) const {
    const qint64 limit = qint64(account.details.uploadSizeLimitMib) << 20;
    if (limit > 0 && size > limit)
        throw Refusal{Problem::NoRoom, "The size of the content is over the maximum"};
    if (space.used() + size > account.details.diskSizeMib << 20)
        throw Refusal{Problem::NoRoom, "the disk is full"};
}

Node Backend::keep(const Upload& upload, const ContentPtr& content) {
    Space& space = *upload.space;
    const Node node =
        space.find(upload.fileId)
            ? space.replace(upload.fileId, content)
            : space.addFile(upload.parentId, upload.name, content, Conflict::Rename, upload.fileId).node;
    uploads.finish(upload.id, node.id);
    return node;
}

QString Backend::downloadAddress(const ContentPtr& content, const QString& name, bool secure, bool takesLogin,
                                 int seconds) {
    Address address{Address::Kind::Download};
    address.content = content;
    address.takesLogin = takesLogin;
    return addresses.issue(base(secure), name, address, seconds);
}

QString Backend::thumbnail(const Node& node, bool secure) {
    static const QStringList pictures{"jpg", "jpeg", "png", "gif", "bmp", "webp"};
    const bool isPicture = node.content && pictures.contains(node.extension().toLower());
    return isPicture ? downloadAddress(node.content, node.name, secure) : QString();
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
