#pragma once
// RemoteLength holds the length of the remote file during one run of a download. Every slice compares it with the
// server's answer before it writes a byte, and it is compared again when the slice has ended. So a file gets no bytes
// of two versions with different lengths, if the server tells the length.
//
// A file may turn out shorter than planned. Then it is accepted if all its bytes come from this run. These bytes don't
// count as progress for a later run, which may find the longer file again. Any thread may call any member.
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
    std::atomic<qint64> told{-1};  // by the first answer that tells a length; -1: none yet
};
