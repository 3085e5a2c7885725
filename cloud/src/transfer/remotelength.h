#pragma once
// How long the remote file is, by the answers of one run. Every slice asks here before it writes its first
// byte, and every outcome is compared once more, so that bytes of two versions never make a file.
//
// A file that ends earlier than planned may be taken as it is, as long as all of it comes from this run. Its
// bytes are no progress: the next run plans anew and may find the longer file back in its place. Any thread
// may call any member.
#include <QtGlobal>
#include <atomic>

class RemoteLength {
public:
    // Before the first slice. Earlier bytes: of another run, which had the planned length.
    void plan(qint64 length, bool hasEarlierBytes) {
        planned = length;
        mustFit = hasEarlierBytes;
    }

    bool accepts(qint64 length) {  // -1: the answer doesn't tell it
        if (length < 0) return true;
        if (length != planned && (mustFit || length > planned)) return false;
        qint64 before = -1;
        return told.compare_exchange_strong(before, length) || before == length;
    }
    bool isShorter() const { return told >= 0 && told < planned; }

private:
    std::atomic<qint64> planned{0};
    std::atomic<bool> mustFit{false};
    std::atomic<qint64> told{-1};  // by the first answer
};
