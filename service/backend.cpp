/*
 * Carries an upload from its announcement to a finished file, and makes the addresses for file
 * bytes. announce() either finds the content in the service already or begins an upload; once the
 * bytes have arrived, complete() takes them and keep() creates the file. The Upload that passes
 * through these steps carries the ids and names that tie them together. Files are created under
 * the shared lock `naming`, so that two requests can't claim one name.
 */
#include "service/backend.h"

namespace cloudservice {

// The shifts turn MiB into bytes: 5 becomes 5242880. An upload limit of 0 means no limit, but a
// disk size of 0 leaves no room for a single byte. Content that fits exactly passes.
void Backend::requireRoom(const Account& account, const Space& space, qint64 size) const {
    const qint64 limit = qint64(account.details.uploadSizeLimitMib) << 20;
    if (limit > 0 && size > limit) throw Refusal{Problem::NoRoom, "The size of the content is over the maximum"};
    if (space.used() + size > account.details.diskSizeMib << 20) throw Refusal{Problem::NoRoom, "the disk is full"};
}

QString Backend::announce(Upload& upload, bool secure) {
    Space::checkName(upload.name);
    refuseIf(!upload.md5.isEmpty() && (upload.md5.size() != 32 || upload.md5 != upload.md5.toUpper()),
             "the digest is an MD5 in upper case");

    // keep() needs the name as the client gave it if the free name chosen below is taken in the
    // meantime.
    upload.askedName = upload.name;
    // Nothing needs to be sent if the folder has this file already, or if another file has the same content.
    const auto there = upload.space->child(upload.parentId, upload.name);
    if (there && there->content && there->content->digest(Digest::Md5) == upload.md5) {
        upload.id = randomHex(32);
        upload.fileId = there->id;
        return {};
    }
    upload.fileId = randomHex(32);
    upload.name = upload.space->freeName(upload.parentId, upload.name);
    if (!upload.md5.isEmpty()) {
        // The size has to match as well as the digest. This path skips begin(), so the upload
        // needs an id from here.
        if (const ContentPtr bytes = spaces.contents.find(Digest::Md5, upload.md5, upload.size)) {
            upload.id = randomHex(32);
            keep(upload, bytes);
            return {};
        }
    }
    // begin() returns the upload with its id, which wholeAddress() puts into the address. So the
    // assignment has to come first.
    upload = uploads.begin(upload, 0);
    return wholeAddress(upload, secure);
}

Node Backend::keep(const Upload& upload, const ContentPtr& content) {
    if (!upload.community.isEmpty()) spaces.communities.get(upload.community, upload.account, Member::Writer);
    Space& space = *upload.space;
    // The mutex is recursive, so a request that holds it already can still get here, for example
    // through announce().
    const std::lock_guard lock(naming);
    // Two uploads that begin at the same time can get the same free name. Here the second one to end gets another name.
    const QString& name = space.child(upload.parentId, upload.name) ? upload.askedName : upload.name;
    const Node node = space.find(upload.fileId)
                          ? space.replace(upload.fileId, content)
                          : space.addFile(upload.parentId, name, content, Conflict::Rename, upload.fileId).node;
    uploads.finish(upload.id, node.id);
    if (!upload.community.isEmpty()) spaces.communities.note(upload.community, {upload.account, node.name, {node.id}});
    return node;
}

Node Backend::complete(const Upload& upload) {
    try {
        // take() runs before keep(), and a failure in either one marks the upload as failed. The
        // exception goes on to the caller.
        return keep(upload, uploads.take(upload.id));
    } catch (...) {
        uploads.fail(upload.id);
        throw;
    }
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
    // Folders have no content and so get no address. The thumbnail is the full picture, not a
    // smaller one.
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
