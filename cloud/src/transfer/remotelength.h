#pragma once
// RemoteLength makes sure that the remote file has the same length for all slices of a download. Each slice calls
// accepts() with the length that the server tells, before it writes a byte. The coordinator does the same when the
// slice has ended.
//
// If the partial file has bytes of an earlier run, the remote file must have the length that was given to plan().
// Otherwise it may also be shorter. If such a short download is interrupted, the next run begins at the first byte,
// because the remote file may be longer again.
//
// Any thread may call any member.
#include <QtGlobal>
#include <atomic>

class RemoteLength {
public:
    // Call it before the first slice. hasEarlierBytes: the partial file has bytes of an earlier run.
    void plan(qint64 length, bool hasEarlierBytes) {
        m_planned = length;
        m_mustFit = hasEarlierBytes;
    }

    // Returns true if the download can use an answer that tells this length of the remote file. -1: it tells none.
    bool accepts(qint64 length) {
        if (length < 0) return true;
        if (length != m_planned && (m_mustFit || length > m_planned)) return false;
        qint64 before = -1;
        return m_told.compare_exchange_strong(before, length) || before == length;
    }
    bool isShorter() const { return m_told >= 0 && m_told < m_planned; }

private:
    std::atomic<qint64> m_planned{0};
    std::atomic<bool> m_mustFit{false};
    std::atomic<qint64> m_told{-1};  // the first length that an answer has told; -1: none yet
};
