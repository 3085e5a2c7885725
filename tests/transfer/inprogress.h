/*
 * Supplies the fixture for tests that place files. A test makes a DownloadInProgress with
 * download(), prepares a queue, lets receive() play the network, and ends with finish(). The
 * partial file and the checkpoint rows outlive the download object, so a second one can resume
 * from them.
 */
#pragma once
// A download in three slices, in a temporary folder.
#include <gtest/gtest.h>

#include <QCryptographicHash>
#include <QTemporaryDir>

#include "checkpoints.h"
#include "tests/base/testkit.h"
#include "transfer/fileplace.h"

constexpr qint64 sliceSize = 1000;
// 2500 bytes, cut at 1000 and 2000; the last slice has 500.
const QByteArray content = QByteArray("0123456789").repeated(250);  // three slices

struct InProgress : testing::Test {
    InProgress() {
        source.size = content.size();
        source.contentHash = hashOf(content);
        source.contentHashAlgorithm = "SHA256";
        source.revision = "7";
    }
    static QString hashOf(const QByteArray& bytes) {
        return QString::fromLatin1(QCryptographicHash::hash(bytes, QCryptographicHash::Sha256).toHex());
    }
    // Places the file only after a successful check. Otherwise the check's code comes back with an
    // empty path and stamp.
    static FilePlace finish(DownloadInProgress& run, const QString& path) {
        const int code = run.check();
        return code == 0 ? placeOne(run, path) : FilePlace{code, {}, {}};
    }
    // Has the same path and ids at each call, so a later download finds what an earlier one left.
    DownloadInProgress download() { return {partial, "sid", "task", source}; }

    // Plays the transfer: writes bytes into the file, and the progress into the queue and the rows.
    void receive(SliceDownloadQueue& queue, int slices, const QString& path = {}) {
        // ReadWrite doesn't truncate, so bytes already in the file stay.
        QFile file(path.isEmpty() ? partial : path);
        ASSERT_TRUE(file.open(QIODevice::ReadWrite));
        for (int index = 0; index < slices; ++index) {
            SliceDownloadInfo& slice = queue.slices[index];
            file.seek(slice.rangeBegin);
            file.write(content.mid(int(slice.rangeBegin), int(slice.partSize)));
            slice.state = SliceFinished;
            slice.writeBytes = slice.partSize;
        }
        checkpoints.flush(queue.slices);
    }

    Checkpoints checkpoints;
    QTemporaryDir folder;
    // Must stay below folder: members are initialized in the order of declaration, and these need
    // its path.
    const QString partial = folder.filePath("sid.CloudDownload"), target = folder.filePath("file.txt");
    DownloadSource source;
    QFile device;
};
