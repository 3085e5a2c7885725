#pragma once
// RemoteLength holds the length of the remote file during one run of a download. Every slice compares it with the
// server's answer before it writes a byte, and it is compared again when the slice has ended. So a file gets no bytes
// of two versions with different lengths, if the server tells the length.
//
// If the remote file turns out shorter than planned, it is accepted only if the partial file has no bytes of an earlier
// run. If such a download is interrupted, the next run begins at the first byte, because the file may be longer again.
//
// Any thread may call any member.
#include <QtGlobal>
#include <atomic>

class RemoteLength {
public:
    // Call it before the first slice. If the partial file has bytes of an earlier run, only the planned length is
    // accepted.
    void plan(qint64 length, bool hasEarlierBytes) {
        planned = length;
        mustFit = hasEarlierBytes;
    }

    // Returns true if the download can use an answer that tells this length. -1 means that the answer tells none.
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
