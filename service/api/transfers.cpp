// The requests that transfer file bytes: downloads of a file or a range of it, uploads of one part, and uploads that
// send a file from an offset to its end.
#include <fcntl.h>
#include <unistd.h>

#include <QFile>

#include "service/api/api.h"
#include "service/api/endpoints.h"

namespace cloudservice {
namespace {

Response refuse(int status, const QByteArray& why) { return Response::text(status, "text/plain", why + '\n'); }

// The answer if the body wasn't stored completely, because the upload was deleted meanwhile or the local disk is full.
// If the connection was cut, nobody gets this answer.
Response refuseCutBody() { return refuse(500, "The body could not be kept whole."); }

Response download(Backend& backend, const Request& request) {
    const auto address = backend.addresses.find(request.query);
    if (!address || address->kind != Address::Kind::Download) return refuse(403, "The address has expired.");
    if (!address->takesLogin && request.headers.contains("authorization"))
        return refuse(400, "A signed address takes no login: it would be told to whoever serves the file.");
    const ContentPtr content = address->content.lock();
    if (!content) return refuse(404, "The file is gone.");

    return Response::of(content, request);
}

// Writes the request's body into the upload's local file and returns how many bytes were written. Calls `progress`
// after each piece. So the service knows how much has arrived even if the connection is cut.
qint64 receive(const Request& request, const Upload& upload, qint64 offset,
               const std::function<void(qint64 reached)>& progress = {}) {
    const int file = ::open(QFile::encodeName(upload.file).constData(), O_WRONLY | O_CLOEXEC);
    qint64 at = offset;
    request.stream([&](const char* data, qint64 size) {
        while (size > 0) {
            const ssize_t written = ::pwrite(file, data, size_t(size), at);
            if (written <= 0) return false;
            data += written;
            at += written;
            size -= written;
        }
        if (progress) progress(at);
        return true;
    });
    ::close(file);
    return at - offset;
}

Response uploadPart(Backend& backend, const Request& request, const Address& address, const Upload& upload) {
    if (request.headers.contains("authorization")) return refuse(400, "A signed address takes no login.");
    if (address.isCdn && request.query.queryItemValue("yun-sid").count('-') != 2)
        return refuse(403, "An upload through this address needs its yun-sid: user domain, time, number.");
    if (!request.header("content-type").startsWith("application/octet-stream"))
        return refuse(400, "Content-Type must be application/octet-stream.");
    const int index = address.part - 1;
    const UploadPart part = upload.parts[index];
    if (request.contentLength != part.size)
        return refuse(400, "The part was announced with " + QByteArray::number(part.size) + " bytes, not " +
                               QByteArray::number(request.contentLength) + '.');

    backend.uploads.change(upload.id, [&](Upload& changed) { changed.parts[index].received = false; });
    if (receive(request, upload, part.offset) != part.size) return refuseCutBody();
    const QString etag = randomHex(32);
    backend.uploads.change(upload.id, [&](Upload& changed) {
        changed.parts[index].received = true;
        changed.parts[index].etag = etag;
    });
    Response response;
    response.headers["ETag"] = '"' + etag.toLatin1() + '"';
    return response;
}

void requireAnnounced(Backend& backend, const Request& request, const Upload& upload, qint64& offset) {
    refuseIfAsked(request);
    const auto account = backend.accounts.authorised(request.header("authorization"));
    if (!account || account->name != upload.account) throw Refusal{Problem::TokenInvalid, "not logged in"};
    if (!upload.community.isEmpty()) backend.spaces.communities.get(upload.community, account->name, Member::Writer);
    refuseIf(request.header("uploadtaskid") != upload.id.toLatin1(), "uploadtaskID is another upload's");
    refuseIf(request.header("contentsize") != QByteArray::number(upload.size), "contentSize isn't the announced one");
    const auto range = parseRange(request.header("range"), upload.size);
    const qint64 last = std::max<qint64>(0, upload.size - 1);
    refuseIf(!range || range->last != last || range->first > upload.received ||
                 request.contentLength != upload.size - range->first,
             "Range must lead from a received byte to the file's end");
    offset = range->first;
}

// Receives a file from an offset to its end. A refusal has its code in the element <resultCode>. For most refusals the
// HTTP status is an error, too, because some clients only look at that.
Response uploadWhole(Backend& backend, const Request& request, const Upload& upload) {
    const auto reach = [&](qint64 at) {
        backend.uploads.change(upload.id, [&](Upload& changed) { changed.received = std::max(changed.received, at); });
    };
    QString code = "0", message;
    int status = 200;
    try {
        qint64 offset = 0;
        requireAnnounced(backend, request, upload, offset);
        const qint64 reached = offset + receive(request, upload, offset, reach);
        if (reached != upload.size) return refuseCutBody();
        if (upload.space) backend.complete(upload);
    } catch (const Refusal& refusal) {
        code = xmlCode(refusal);
        message = refusal.message.toHtmlEscaped();
        if (refusal.problem != Problem::Other) status = refusal.problem == Problem::TokenInvalid ? 401 : 400;
    }
    const QString answer = "<?xml version=\"1.0\" encoding=\"UTF-8\"?><result><resultCode>" + code +
                           "</resultCode><resultDesc>" + message + "</resultDesc></result>";
    return Response::text(status, "text/xml;charset=UTF-8", answer.toUtf8());
}

Response upload(Backend& backend, const Request& request) {
    const auto address = backend.addresses.find(request.query);
    if (!address || address->kind == Address::Kind::Download) return refuse(403, "The address has expired.");
    const auto upload = backend.uploads.find(address->upload);
    if (!upload || upload->isEnding) return refuse(404, "The upload has ended.");
    if (address->kind == Address::Kind::Part) return uploadPart(backend, request, *address, *upload);
    if (request.method != "POST") return refuse(405, "Not with " + request.method);
    return uploadWhole(backend, request, *upload);
}

}  // namespace

void addTransfers(Api& api, Backend& backend) {
    api.raw("GET", "/download/", [&](Request& request) { return download(backend, request); });
    for (const char* path : {"/upload/", "/cdn-upload/"})
        for (const char* method : {"PUT", "POST"})
            api.raw(method, path, [&](Request& request) { return upload(backend, request); });
}

}  // namespace cloudservice
