/*
 * Runs the real managers on plain values and callbacks, so that a test can repeat an attempt and
 * look at the code it returns. A download plans its slices, gives them addresses, fetches them and
 * checks the result before anything is put at the target. An upload rebuilds its list of parts on
 * each run, from the present size of the file and the rows in the checkpoints. Both use the task
 * id "task", so whoever starts an unrelated transfer has to remove the old rows first.
 */
#pragma once
// Transfers in slices. run() makes one attempt, which goes on from the progress of the last one.
#include <QCryptographicHash>

#include "checkpoints.h"
#include "transfer/downloadermanager.h"
#include "transfer/fileplace.h"
#include "transfer/sliceplan.h"
#include "transfer/uploadermanager.h"

struct SlicedDownload {
    QString partial, target;
    DownloadSource source;
    qint64 sliceSize;
    std::function<QString()> newAddress;
    std::function<bool()> stopTest = nullptr;
    std::function<void(qint64 doneBytes)> onSpeed = nullptr;

    int run() const {
        DownloadInProgress download(partial, "sid", "task", source);
        QFile device;
        SliceDownloadQueue queue(device);
        const int code = download.prepareSlices(queue, sliceSize);
        if (code != 0) return code;
        setDownloadAddresses(queue.slices, newAddress(), {});
        DownloaderManager manager(partial, queue, stopTest);
        manager.setRefreshUrlCallback([this](QString& url, QString&) {
            url = newAddress();
            return 0;
        });
        // Without onSpeed no callback is registered, so a test can clear it to let the next run go
        // through undisturbed.
        if (onSpeed) manager.setSpeedCallback([&] { onSpeed(sumSliceBytes(queue.slices)); });
        const int result = manager.start();
        if (result != 0) return result;
        const int checked = download.check();
        return checked == 0 ? placeOne(download, target).code : checked;
    }
};

struct SlicedUpload {
    QString path;
    qint64 partSize;
    std::function<QStringList()> newAddresses;               // returns one for each part
    std::function<QStringList()> newCdnAddresses = nullptr;  // the same for the content delivery network
    std::function<bool()> stopTest = nullptr;
    std::function<void(qint64 doneBytes)> onSpeed = nullptr;

    int run(Checkpoints& checkpoints) const {
        SliceUploadQueue queue;
        const auto rows = checkpoints.uploadRows("task");
        const qint64 size = QFileInfo(path).size();
        // With 25 bytes and a partSize of 10 the ranges are 0-9, 10-19 and 20-24, both ends
        // included. An empty file gives no parts.
        for (qint64 begin = 0; begin < size; begin += partSize) {
            SliceUploadInfo part;
            part.lsid = "task";
            part.partIndex = queue.slices.size() + 1;
            part.partSize = qMin(partSize, size - begin);
            part.rangeBegin = begin;
            part.rangeEnd = begin + part.partSize - 1;
            // Only finished parts are carried over. A part without a row gets a default pair here.
            if (rows.value(part.partIndex).first == SliceFinished) {
                part.state = SliceFinished;
                part.sendBytes = part.partSize;
            }
            queue.slices.append(part);
        }
        if (rows.isEmpty()) checkpoints.add(queue.slices);
        UploaderManager manager(path, queue, stopTest, true);
        manager.setFetchUrlCallback([&](bool) {
            const QStringList addresses = newAddresses();
            const QStringList cdnAddresses = newCdnAddresses ? newCdnAddresses() : QStringList();
            // Both lists are fetched before locking, so the queue is held just for the
            // assignments.
            QMutexLocker lock(&queue.mutex);
            for (SliceUploadInfo& part : queue.slices) {
                // Parts count from 1 and lists from 0. For a missing entry value() gives an empty
                // address.
                part.uploadUrl = addresses.value(part.partIndex - 1);
                part.cdnUploadUrl = cdnAddresses.value(part.partIndex - 1);
            }
            return 0;
        });
        if (onSpeed) manager.setSpeedCallback([&] { onSpeed(sumSliceBytes(queue.slices)); });
        return manager.start();
    }
};

inline DownloadSource sourceOf(const QByteArray& content) {
    return {content.size(), QCryptographicHash::hash(content, QCryptographicHash::Sha256).toHex(), "sha256", {}};
}
