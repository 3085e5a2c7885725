// Requests of the classic API for the addresses of uploads and downloads, and for the state of unfinished uploads.
#include "service/api/classic.h"
#include "service/api/endpoints.h"

namespace cloudservice {
namespace {

// Answers five XML requests about uploads and downloads, which addClassicTransfers() registers
// under one interface name. Each handler calls requireOwn() before it looks up a node or an
// upload, then reads the body and appends elements to call.result. A problem leaves the handler as
// a thrown Refusal. The handlers for the state, the list and the deletion of uploads share
// backend.uploads and compare or select by the login's account name. child() gives a null element
// if there is no such child, and the text of a null element is empty, so nested lookups need no
// checks between them.
QDomElement child(const QDomElement& parent, const char* name) { return parent.firstChildElement(name); }

void downloadAddress(XmlCall& call) {
    const QDomElement request = child(call.body, "downloadRequestReqV2");
    requireOwn(call, request, "msisdn");
    const Node node = spaceOf(call).get(child(request, "contentID").text());
    if (node.isFolder) throw Refusal{Problem::NotFound, "it is a folder"};
    // This stands before any address is made, so a file with audit 3 is refused whatever version
    // is asked for.
    refuseIf(node.audit == 3, "nobody may have this file");
    const ContentPtr content = versionOf(node, child(request, "fileVersion").text());
    // A lambda and not a stored string: the second entry below gets its address from a call of its
    // own to the backend.
    const auto address = [&] { return call.backend.downloadAddress(content, node.name, call.request.secure, true); };
    addText(call.result, "downloadURL", address());

    const QDomElement option = child(child(request, "extInfo"), "item");
    // Only the first item of extInfo is looked at. Without extInfo both texts are empty, and the
    // answer ends with downloadURL alone.
    if (child(option, "key").text() != "isReturnCdnDownloadUrl" || child(option, "value").text() != "1") return;
    const QDomElement entry = addElement(addElement(call.result, "extInfo"), "entry");
    addText(entry, "key", "cdnDownloadUrl");
    addText(entry, "value", address());
}

}  // namespace

// Stands outside the unnamed namespace, so that it has external linkage and can be called from
// other source files. It fills an Upload from the body, has the backend announce it, and answers
// with the ids and the address.
void uploadAddress(XmlCall& call) {
    requireOwn(call, "ownerMSISDN");
    // Uploads for the safe box are exempt from the header.
    refuseIf(!isForSafeBox(call) && call.request.header("x-zuzedi-uploadsrc") != "1",
             "the header x-zuzedi-uploadSrc must be 1");
    const QDomElement content = child(child(call.body, "uploadContentList"), "uploadContentInfo");
    Upload upload;
    upload.account = call.account.name;
    upload.space = &spaceOf(call);
    upload.parentId = upload.space->getFolder(fromCatalogId(call.text("parentCatalogID"))).id;
    upload.name = child(content, "contentName").text();
    upload.size = call.number("totalSize");
    upload.md5 = child(content, "digest").text().toLatin1();
    // The two sizes are compared as text, so 5 and 05 count as different although the numbers are
    // equal.
    refuseIf(call.number("fileCount") != 1 || upload.size < 0 ||
                 child(content, "contentSize").text() != call.text("totalSize"),
             "the request must speak of one file and give its size twice");
    // Room is checked before the upload is announced, so a file that doesn't fit leaves no
    // announced upload behind.
    call.backend.requireRoom(call.account, *upload.space, upload.size);

    // Nothing in this function sets the upload's id or fileId, so they are read only after this
    // call.
    const QString address = call.backend.announce(upload, call.request.secure);

    QDomElement result = addElement(call.result, "uploadResult");
    addText(result, "uploadTaskID", upload.id);
    addText(result, "redirectionUrl", address);
    QDomElement list = addElement(result, "newContentIDList");
    list.setAttribute("length", 1);
    QDomElement created = addElement(list, "newContent");
    addText(created, "contentID", upload.fileId);
    addText(created, "contentName", upload.name);
    // An empty address means that there is nothing to send, and the client gets 0.
    addText(created, "isNeedUpload", address.isEmpty() ? "0" : "1");
}

namespace {

// Tells how many bytes of an upload have arrived, and the address for the rest. The address is empty if the upload is
// finished. If the service doesn't know the upload, it tells 0 bytes and an empty address.
void uploadState(XmlCall& call) {
    requireOwn(call, "account");
    // Only the first liteTaskInfo is read, which is why the length must be 1.
    const QDomElement tasks = child(call.body, "taskList"), asked = child(tasks, "liteTaskInfo");
    const QString id = child(asked, "taskID").text();
    refuseIf(tasks.attribute("length") != "1" || id.isEmpty(), "taskList must name one task");
    const auto ended = call.backend.uploads.finished(id);
    const auto found = ended ? ended : call.backend.uploads.find(id);
    // Another account's upload counts as unknown, so the answer doesn't show that the id exists.
    const bool known = found && found->account == call.account.name;
    const QString address = known && !ended ? call.backend.wholeAddress(*found, call.request.secure) : QString();

    QDomElement array = addElement(call.result, "array");
    array.setAttribute("length", 1);
    QDomElement task = addElement(array, "uploadTaskInfo");
    addText(task, "taskID", id);
    addText(task, "uploadURL", address);
    QDomElement files = addElement(task, "fileUploadInfos");
    files.setAttribute("length", 1);
    QDomElement file = addElement(files, "fileUploadInfo");
    // For an unknown upload the client gets back the contentID that it sent itself.
    addText(file, "contentID", known ? found->fileId : child(asked, "contentID").text());
    addText(file, "fName", known ? found->name : QString());
    addText(file, "pgs", QString::number(known ? found->received : 0));
}

void uploadList(XmlCall& call) {
    requireOwn(call, "msisdn");
    QDomElement array = addElement(call.result, "array");
    for (const Upload& upload : call.backend.uploads.of(call.account.name)) {
        if (!upload.parts.isEmpty()) continue;  // uploads with parts belong to the PDS API
        QDomElement task = addElement(array, "uploadInfo");
        addText(task, "taskID", upload.id);
        addText(task, "url", call.backend.wholeAddress(upload, call.request.secure));
        QDomElement file = addElement(addElement(task, "ctnInfo"), "uploadCtnInfo");
        addText(file, "ctnID", upload.fileId);
        addText(file, "ctnName", upload.name);
        addText(file, "ctnSize", QString::number(upload.size));
        addText(file, "status", "0");
        addText(file, "recvSize", QString::number(upload.received));
        // Local time of the service without separators: 5 March 2024, 14:07:09 becomes
        // 20240305140709.
        addText(file, "timeStamp", upload.begun.toLocalTime().toString("yyyyMMddHHmmss"));
        addText(file, "origin", "1");
        addText(file, "phyfileId", {});
    }
    // The length is set after the loop because uploads with parts were skipped: three uploads, one
    // of them with parts, give 2.
    array.setAttribute("length", array.childNodes().size());
}

void dropUpload(XmlCall& call) {
    requireOwn(call, "account");
    const auto upload = call.backend.uploads.find(call.text("taskID"));
    // An unknown id and another account's upload get the same refusal.
    if (!upload || upload->account != call.account.name) throw Refusal{Problem::NotFound, "there is no such upload"};
    call.backend.uploads.drop(upload->id);
}

}  // namespace

void addClassicTransfers(Api& api) {
    api.xml("IUploadAndDownload", "downloadRequestV2", downloadAddress);
    api.xml("IUploadAndDownload", "pcUploadFileRequest", uploadAddress);
    api.xml("IUploadAndDownload", "syncUploadTaskInfo", uploadState);
    api.xml("IUploadAndDownload", "qryUploadTaskInfo", uploadList);
    api.xml("IUploadAndDownload", "delUploadTask", dropUpload);
}

}  // namespace cloudservice
