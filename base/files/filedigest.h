#pragma once
// Digests of one file in one pass: the file is read ahead on a thread of its own while the caller's thread
// hashes, and a second digest (MD5) runs beside it on another.
//
// Blocks until done. A file that can't be read whole, or that changes meanwhile, gives no digest: a digest of
// other bytes would bind the name to wrong content. One that was written a moment ago is read a moment later,
// when a further change would show; unless nobody but the caller writes to it.
#include <functional>
#include <vector>

#include "base/api.h"
#include "base/files/chainedhash.h"
#include "platform/filetruth.h"

struct CLOUD_API FileDigestRequest {
    static constexpr qint64 WholeFile = -1;

    QString path;
    QCryptographicHash::Algorithm algorithm = QCryptographicHash::Sha256;  // or Sha1, Md5
    qint64 size = WholeFile;                                               // the first bytes only; a shorter file fails
    qint64 partSize = 0;  // keeps the hash's words at each part's start; a multiple of ChainedHash::BlockSize
    bool withMd5 = false;
    bool isOwnFile = false;  // only the caller writes to it, and doesn't now
    bool staysHere = false;  // nothing of it is sent: then it may lie behind somebody else's link
    // Both are called on the calling thread, after each block of 1 MiB. Stop is also asked while the disk is
    // slow.
    std::function<bool()> stop{};
    std::function<void(qint64 done)> progress{};
};

struct CLOUD_API FileDigest {
    enum Outcome { Made, Stopped, Failed };
    Outcome outcome = Failed;
    QString text;  // upper-case hexadecimal; like all that follows empty unless made
    QString md5;
    std::vector<ChainedHash::Words> partStarts;
    FileStamp source;  // the file's, before and after it was read

    // Where the time went, in nanoseconds, for the log. Reading and MD5 run beside the rest.
    struct Times {
        qint64 open = 0, prepare = 0, read = 0, wait = 0, hash = 0, md5 = 0, report = 0;
    } times;
};

CLOUD_API FileDigest digestFile(const FileDigestRequest& request);
