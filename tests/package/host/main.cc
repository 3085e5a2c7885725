// Arguments: SETTINGS ACCOUNT PASSWORD FILE. Uploads the file, lists what lies at the top of the personal disk, and
// downloads the file as FILE.copy.
#include <QCoreApplication>
#include <QFileInfo>
#include <QJsonDocument>
#include <cstdio>
#include <cstdlib>

#include "account/accountinterface.h"
#include "account/accountnetconfig.h"
#include "net/cloudnetfactory.h"

// Drives one account's personal drive through a chain of steps in which each needs what earlier
// ones produced. Checked results go through require(), which names the first failed step on stderr
// and exits with code 1, without destroying main's local objects. The login comes before the drive
// is created, and the upload's file ID later leads to the download.
static void require(bool isGood, const char* step) {
    if (isGood) return;
    std::fprintf(stderr, "%s failed\n", step);
    std::exit(1);
}

int main(int argc, char** argv) {
    const QCoreApplication app(argc, argv);
    // The program's own name counts too, hence 5 for four arguments. This must precede the reads
    // of argv below.
    require(argc == 5, "reading SETTINGS ACCOUNT PASSWORD FILE");
    const QString account = argv[2], path = argv[4];
    QFile settings(argv[1]), copy(path + ".copy");
    require(settings.open(QFile::ReadOnly) && QFile::exists(path), "opening the files");
    // Text that isn't JSON becomes an empty object here, so only load() can reject it.
    require(AccountNetConfig::instance()->load(QJsonDocument::fromJson(settings.readAll()).object()), "load");

    AccountLogin::LoginResult result;
    AccountLogin::AccountData login;
    login.password = argv[3];
    require(AccountInterface::loginAccount(account, result, login, "outside", true), "login");
    const auto drive = CloudNetFactory::pdsCreate(account, PersonalPds, {});

    CloudNetUploadRequestPDSParam file;
    file.folderID = "/";
    file.localPath = path;
    file.size = QFileInfo(path).size();
    CloudNetUploadPDSResponse upload;
    require(drive->getUploadFilePDSUrl(file, upload) == 0, "announcing the upload");
    // Either flag skips both the bytes and the confirmation. The download then relies on the file
    // ID from the announcement.
    if (!upload.m_bRapidUpload && !upload.m_bExist) {  // otherwise the service has the content already
        CloudNetUploadFilePDSRequest bytes;
        bytes.url = upload.m_strUploadUrl;
        bytes.taskId = upload.m_strUploadId;
        bytes.totalSize = file.size;
        require(drive->uploadEx(path, bytes, {}, true) == 0, "upload");
        require(drive->uploadComplete(upload, PersonalSpace) == 0, "confirming the upload");
    }

    CloudContentReqBase folder;
    folder.catalogID = "/";
    CloudNetPDSBase::FileList files;
    QString nextPage;
    require(drive->batchGetDownloadUrl(folder, files, nextPage) == 0, "listing");
    // The package test compares the number of printed lines, stderr included, with the entries at
    // the service, so extra output breaks it.
    for (const auto& entry : files) std::puts(qPrintable(entry->getname()));

    CloudNetDownloadPDSResponse source;
    // WriteOnly empties an existing copy, so this waits until the upload and the listing have
    // succeeded.
    require(copy.open(QFile::WriteOnly), "making the copy");
    require(drive->getDownloadFilePDSUrl({PersonalSpace, upload.m_strFileId, {}}, source) == 0, "address");
    require(drive->downloadEx(source.m_strDownloadUrl, 0, copy, {}, false, {}) == 0, "download");
    return 0;
}
