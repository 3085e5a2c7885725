#pragma once
// RemoteLength makes sure that the slices of a download don't come from versions of the remote file with different
// lengths. Each slice calls accepts() with the length that the server tells, before it writes a byte. The coordinator
// does the same when the slice has ended.
//
// A remote file that is shorter than planned is accepted only if the partial file has no bytes of an earlier run. If
// the download is then interrupted, the next run begins at the first byte, because the remote file may be longer again.
//
// Any thread may call any member.
#include <QtGlobal>
#include <atomic>

class RemoteLength {
public:
    // Call it before the first slice. If the partial file has bytes of an earlier run, only the planned length is
    // accepted, otherwise also a shorter one.
    void plan(qint64 length, bool hasEarlierBytes) {
        planned = length;
        mustFit = hasEarlierBytes;
    }

    // Returns true if the download can use an answer that tells this length of the remote file. -1: it tells none.
    bool accepts(qint64 length) {
        if (length < 0) return true;
        if (length != planned && (mustFit || length > planned)) return false;
        qint64 before = -1;
        return told.compare_exchange_strong(before, length) || before == length;
    }
    bool isShorter() const { return told >= 0 && told < planned; }

private:
    std::atomic<qint64> planned{0};
    std::atomic<bool> mustFit{false};
    std::atomic<qint64> told{-1};  // the first length that an answer has told; -1: none yet
};
