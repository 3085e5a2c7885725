// Steps of a download: get the address and what the bytes are of; make the partial file ready, as an earlier
// run left it or anew; let the bytes arrive; give the file its name.
#include <QDir>
#include <QFileInfo>

#include "base/files/cxfileinfo.h"
#include "base/files/disks.h"
#include "host/failure.h"
#include "host/filetransfer.h"
#include "host/interruption.h"
#include "transfer/downloadermanager.h"
#include "transfer/downloadinprogress.h"
#include "transfer/sliceplan.h"

namespace {
const QString PartialSuffix = ".CloudDownload";

struct Download {
    const QString id;  // of the file at the service
    const qint64 listedSize;
    const QString path, partialPath;
    const RemoteDrive::AddressRequest ask;
    Progress& progress;
    CloudNetDownloadPDSResponse address = {};

    qint64 run() {
        const qint64 code = fetchAddress();
        if (code != net::Success) return code;
        taskDatabase();
        const DownloadSource source = offered();
        // One that was begun has reserved room already, nobody knows how much; what it lacks, it will notice.
        if (!QFile::exists(partialPath) &&
            CheckClass::getDiskFreeSpace(partialPath) < quint64(source.size) >> 20)
            return TransferResult::DiskWriteFailed;
        DownloadInProgress download(partialPath, id, transferId("download", path, id), source);
        QFile device;
        SliceDownloadQueue parts(device);
        qint64 result = download.prepareSlices(parts, defaultDownloadSliceSize);
        if (result == TransferResult::Success) result = receive(parts, source);
        return result == TransferResult::Success ? download.finish(path) : result;
    }

    qint64 receive(SliceDownloadQueue& parts, const DownloadSource& source) {
        const auto showProgress = [&] { progress.reach(sumSliceBytes(parts.slices, source.size)); };
        setDownloadAddresses(parts.slices, address.m_strDownloadUrl, {});

        DownloaderManager manager(partialPath, parts, isInterrupted);
        manager.setRefreshUrlCallback([&](QString& url, QString&) {
            const qint64 code = fetchAddress();
            url = address.m_strDownloadUrl;
            return code == net::Success && offered() != source ? qint64(TransferResult::SizeMismatch) : code;
        });
        manager.setSpeedCallback([&] {
            showProgress();
            if (isInterrupted()) manager.stop(TransferResult::StopRequested);
        });
        showProgress();
        const qint64 code = requestResult(manager.start());
        showProgress();
        return code;
    }

    // What the address leads to.
    DownloadSource offered() const {
        return {address.m_llSize, address.m_strContentHash, address.m_strContentHashAlgorithm, {}};
    }

    qint64 fetchAddress() {
        address = {};
        address.m_llSize = listedSize;  // unless the answer has a newer one
        return ask(address);
    }
};
}  // namespace

bool isPartialFile(const QString& name) {
    return name.endsWith(PartialSuffix);
}

QString downloadFile(const RemoteDrive& drive, const RemoteDrive::Item& file, const QString& path,
                     Progress& progress) {
    const QFileInfo there(path);
    if (there.isDir()) throw Failure{Failure::General, "There is a folder " + path + " already."};
    if (there.exists() && hasSameContent(path, file, progress)) return "unchanged";
    if (!isDownloadPathWritable(path)) throw Failure::of(result::NoPermission, path);

    // Of its place, so that another remote file for this place takes it over; no file has this name of
    // itself.
    const QString partialPath =
        there.dir().filePath(transferId("partial", there.fileName(), {}) + PartialSuffix);
    Download download{file->getsid(), file->size, path, partialPath, drive.addressOf(file), progress};
    for (int tries = 1;; ++tries) {
        const qint64 code = download.run();
        if (code == net::Success) return "downloaded";
        if (!isWorthAnotherTry(code, tries)) throw Failure::of(code, path);
    }
}
