#include "transfer/downloadinprogress.h"

#include "base/files/cxfileinfo.h"
#include "base/files/filedigest.h"
#include "base/refused.h"
#include "platform/directory.h"
#include "platform/fileattributes.h"
#include "platform/filebytes.h"
#include "platform/filetruth.h"
#include "platform/movefile.h"
#include "platform/namelessfile.h"
#include "platform/privacy.h"
#include "platform/systemerror.h"
#include "transfer/slicecheckpoints.h"
#include "transfer/sliceplan.h"
#include "transfer/transferprogress.h"
#include "transfer/transferresult.h"

namespace {
constexpr char sourceNote[] = "download.source";
// Reading a larger file again for its hash takes too long. So this is left out after a download in slices, unless some
// of the bytes may be wrong.
constexpr qint64 hashAlwaysUpTo = 100 << 20;
constexpr int openTries = 5;

QByteArray noteOf(const DownloadSource& source) {
    return QByteArray::number(source.size) + '\n' + source.contentHashAlgorithm.toLower().toUtf8() + '\n' +
           source.contentHash.toLower().toUtf8() + '\n' + source.revision.toUtf8();
}

QString folderOf(const QString& path) { return path.left(path.lastIndexOf('/') + 1); }

std::optional<QCryptographicHash::Algorithm> algorithmIfKnown(const DownloadSource& source) {
    const QString name = source.contentHashAlgorithm.toLower();
    if (name == "sha256") return QCryptographicHash::Sha256;
    if (name == "sha1") return QCryptographicHash::Sha1;
    if (name == "md5") return QCryptographicHash::Md5;
    return {};
}

bool hasUsableHash(const DownloadSource& source) { return !source.contentHash.isEmpty() && algorithmIfKnown(source); }
QCryptographicHash::Algorithm algorithmOf(const DownloadSource& source) {
    return algorithmIfKnown(source).value_or(QCryptographicHash::Sha256);
}

// Returns the file's stamp, but with changedNs = 0, because renaming a file changes this time.
FileStamp stampWithoutName(const QFile& file) {
    FileStamp stamp = fileStamp(file.handle());
    stamp.changedNs = 0;
    return stamp;
}

bool hasHash(const DownloadSource& source, const QString& digest) {
    return digest.compare(source.contentHash, Qt::CaseInsensitive) == 0;
}
}  // namespace

QString partialDownloadPath(const QString& folder, const CloudFileBase& file) {
    const auto* const withRevision = dynamic_cast<const CloudFile*>(&file);
    const QString revision = withRevision ? withRevision->getrevisionId() : QString();
    const QString id = revision.isEmpty() ? file.getsid() : file.getsid() + '.' + revision;
    return folder + '/' + safeLocalName(id + ".CloudDownload");
}

bool DownloadSource::operator==(const DownloadSource& other) const { return noteOf(*this) == noteOf(other); }

DownloadInProgress::DownloadInProgress(const QString& partialPath, const QString& sid, const QString& lsid,
                                       const DownloadSource& source)
    : m_sid(sid),
      m_lsid(lsid),
      m_source(source),
      // Copies the characters instead of sharing the caller's text. Another thread may destroy this object, and the
      // thread sanitizer would report a race, because it doesn't understand how Qt counts the users of a text.
      m_partialPath(partialPath.constData(), partialPath.size()) {
    m_file.setFileName(m_partialPath);
}

DownloadInProgress::~DownloadInProgress() = default;

int DownloadInProgress::handle() const { return m_nameless ? m_nameless->handle() : m_file.handle(); }

int DownloadInProgress::prepareSlices(SliceDownloadQueue& queue, qint64 sliceSize) {
    int code = open();
    if (code != TransferResult::Success) return code;
    m_isSliced = true;
    if (m_file.size() == m_source.size && mayResume()) {
        QVector<SliceDownloadInfo> rows;
        // If the rows can't be read, the database may only be busy. So the run fails, but the bytes are kept.
        if (!SliceCheckpoints::store().fetch(m_lsid, rows)) return TransferResult::Failed;
        if (restoreSlices(rows, queue)) {
            // Between two earlier runs, the remote file may have changed and changed back, with the same size.
            if (sumSliceBytes(queue.slices) > 0) m_isVouchedFor = false;
            return TransferResult::Success;
        }
    }

    // Delete the old rows before the file is emptied. Otherwise, after a kill in between, they would count bytes that
    // the file doesn't have.
    if (!SliceCheckpoints::store().removeDownload(m_lsid)) return TransferResult::DiskWriteFailed;
    code = resetFile(m_source.size);
    if (code != TransferResult::Success) return code;
    const QVector<SliceDownloadInfo> slices = planDownloadSlices(m_source.size, sliceSize, m_sid, m_lsid);
    QMutexLocker lock(&queue.mutex);
    queue.slices = slices;
    lock.unlock();
    return SliceCheckpoints::store().add(slices) ? TransferResult::Success : TransferResult::DiskWriteFailed;
}

int DownloadInProgress::prepareStream(qint64 knownBytes, qint64& offset) {
    const int code = open();
    if (code != TransferResult::Success) return code;
    const bool isResumed = mayResume();
    const qint64 gap = firstGap(m_file, 0), there = qMin(gap, m_source.size);
    offset = !isResumed ? 0 : hasUsableHash(m_source) ? there : qBound<qint64>(0, knownBytes, there);
    // After a kill the file may have more bytes than the task's row counts. After a loss of power some may be missing.
    // In both cases check() has to read the file again for its hash.
    if (offset > knownBytes || gap < m_file.size()) m_isVouchedFor = false;
    if (offset == 0) return resetFile(0);
    return setSparseLength(m_file, offset) ? TransferResult::Success : TransferResult::NoRoomForFile;
}

void DownloadInProgress::read(qint64 offset, const FileBytes& bytes) {
    if (offset == 0) {
        m_streamHash.reset(hasUsableHash(m_source) ? new ChainedHash(algorithmOf(m_source)) : nullptr);
        m_streamed = 0;
    }
    if (offset != m_streamed) m_streamHash.reset();  // some earlier bytes weren't hashed
    if (m_streamHash) m_streamHash->add(bytes.data, bytes.size);
    m_streamed = offset + bytes.size;
}

int DownloadInProgress::open() {
    for (int tries = 0; tries < openTries; ++tries) {
        if (m_file.isOpen()) return TransferResult::Success;
        const QIODevice::OpenMode mode = QIODevice::ReadWrite | QIODevice::Unbuffered;
        m_file.setFileName(m_partialPath);
        // Usually the file doesn't exist yet, so we first try to create it.
        const bool isNew = openDirectly(m_file, mode | QIODevice::NewOnly);
        if (!isNew) m_file.setFileName(ownFileName(m_partialPath));
        if (!isNew && !openDirectly(m_file, mode))
            return REFUSED(TransferResult::NoRoomForFile)
                   << " can't open the partial file, path = " << m_file.fileName()
                   << ", error = " << systemErrorText(lastSystemError());
        // Another download may just have given this file its final name. Then isInPlace() returns false, and the file
        // isn't touched.
        m_isUnlocked = isOnWindowsShare(m_file);
        const bool isTaken = m_isUnlocked || takeForMyself(m_file), isOurs = isTaken && isInPlace(m_file);
        // If the process was killed while a download replaced an older file, that old file may have the partial file's
        // name now. It is deleted and not overwritten, because it may have other names, too (hard links).
        if (isOurs && !isNew && mayReplace({}, stampWithoutName(m_file))) {
            QFile::remove(m_file.fileName());
            m_file.close();
            continue;
        }
        if (isOurs && !takesLength(m_file.handle(), m_source.size)) {
            CLOUD_LOG(level::critical) << " this disk takes no file of the length " << m_source.size
                                       << ", path = " << m_file.fileName();
            discard();
            return TransferResult::NoRoomForFile;
        }
        if (isOurs) {
            makePrivate(m_file);  // older versions let other users read it
            return TransferResult::Success;
        }
        m_file.close();
        if (!isTaken) break;
    }
    CLOUD_LOG(level::warning) << " another download fills the partial file, path = " << m_file.fileName();
    return TransferResult::FileInUse;
}

// Returns the note that is kept with the partial file. It tells which remote file the bytes come from. If they come in
// slices, it also names the task, because only the rows of this task tell where there are gaps.
QByteArray DownloadInProgress::note() const {
    return (m_isSliced ? "slices of " + m_lsid.toUtf8() : QByteArray("stream")) + '\n' + noteOf(m_source);
}

// Returns true if the bytes of an earlier run can be used. The note tells which remote file they come from. There is no
// note if the file system can't keep one, or if an older version of the library created the file. Then only the hash
// can tell, so check() compares it, however large the file is.
bool DownloadInProgress::mayResume() {
    const QByteArray found = readNote(m_file, sourceNote);
    m_isVouchedFor = !found.isEmpty();
    // If neither hash nor revision is known, the remote file may have changed and kept its size. Then slices begin
    // again. A stream may continue after the bytes that the caller of prepareStream() relies on (knownBytes).
    const bool isUnknown = m_source.contentHash.isEmpty() && m_source.revision.isEmpty();
    if (m_isVouchedFor) return found == note() && !(isUnknown && m_isSliced);
    return hasUsableHash(m_source) || (isUnknown && !m_isSliced);
}

bool DownloadInProgress::restoreSlices(const QVector<SliceDownloadInfo>& rows, SliceDownloadQueue& queue) {
    if (rows.isEmpty()) return false;
    const qint64 sliceSize = rows.first().partUint > 0 ? rows.first().partUint : defaultDownloadSliceSize;
    QVector<SliceDownloadInfo> slices = planDownloadSlices(m_source.size, sliceSize, m_sid, m_lsid);
    if (slices.size() != rows.size()) return false;  // the rows divide the file differently
    // After a loss of power, the rows may count bytes that the file has lost. The file has a gap there, so a slice's
    // progress ends at the first gap.
    qint64 gap = 0;
    for (int index = 0; index < rows.size(); ++index) {
        SliceDownloadInfo& slice = slices[index];
        if (rows[index].partIndex != slice.partIndex) return false;
        if (gap <= slice.rangeBegin) gap = firstGap(m_file, slice.rangeBegin);
        slice.Id = rows[index].Id;
        slice.state = rows[index].state;
        slice.writeBytes = qMin(rows[index].writeBytes, gap - slice.rangeBegin);
    }
    trustFileLength(slices, m_file.size());
    QMutexLocker lock(&queue.mutex);
    queue.slices = slices;
    return true;
}

int DownloadInProgress::resetFile(qint64 length) {
    m_isVouchedFor = true;
    const bool isCleared = m_file.size() == 0 || setSparseLength(m_file, 0);
    if (!isCleared || (length > 0 && !setSparseLength(m_file, length)))
        return REFUSED(TransferResult::NoRoomForFile)
               << " can't give the partial file its length, path = " << m_file.fileName() << ", length = " << length
               << ", error = " << systemErrorText(lastSystemError());
    writeNote(m_file, sourceNote, note());
    return TransferResult::Success;
}

int DownloadInProgress::takeWhole(const QByteArray& content) {
    if (content.size() != m_source.size) return TransferResult::SizeMismatch;
    if (hasUsableHash(m_source)) {
        ChainedHash hash(algorithmOf(m_source));
        hash.add(content.constData(), content.size());
        if (!hasHash(m_source, hash.finish())) return TransferResult::HashMismatch;
    }
    m_unwritten = content;
    return TransferResult::Success;
}

int DownloadInProgress::write(const QString& wanted) {
    if (!m_unwritten) return TransferResult::Success;
    const FileBytes bytes{m_unwritten->constData(), m_unwritten->size()};
    if (isGone(wanted) && isGone(m_partialPath)) m_nameless = std::make_unique<NamelessFile>(folderOf(m_partialPath));
    const bool isWritten = m_nameless && m_nameless->handle() >= 0 && takesLength(m_nameless->handle(), bytes.size) &&
                           writeFileAt(m_nameless->handle(), &bytes, 1, 0);
    return isWritten ? TransferResult::Success : writeNamed();
}

int DownloadInProgress::writeNamed() {
    m_nameless.reset();
    int code = open();
    if (code == TransferResult::Success && m_file.size() > 0) code = resetFile(0);
    if (code != TransferResult::Success) return code;
    const FileBytes bytes{m_unwritten->constData(), m_unwritten->size()};
    if (!writeFileAt(m_file.handle(), &bytes, 1, 0)) return TransferResult::NoRoomForFile;
    m_unwritten.reset();
    if (!m_isGivenUp || !m_isGivenUp()) return TransferResult::Success;
    discard();  // a stop that came before this file existed couldn't delete it
    return TransferResult::StopRequested;
}

int DownloadInProgress::ensureNamed() {
    if (!m_nameless) return TransferResult::Success;
    const int code = writeNamed();
    if (code != TransferResult::Success || writeThrough(m_file)) return code;
    discard();
    return TransferResult::DiskWriteFailed;
}

bool DownloadInProgress::takeName(const QString& wanted) {
    if (m_nameless) return m_nameless->takeName(wanted);
    if (m_file.fileName() == wanted) return true;
    // If the partial file was deleted, another download may have created its own at this path. That one isn't renamed.
    if (!isInPlace(m_file) || !isGone(wanted)) return false;
    makeUsual(m_file);
    if (moveFile(m_file.fileName(), wanted, false)) return true;
    // Undo makeUsual(): another file may have got the wanted name just now. If that file is private and this download
    // replaces it, other users mustn't see the new content.
    makePrivate(m_file);
    return false;
}

void DownloadInProgress::forgetProgress() {
    if (!m_nameless) removeNote(m_file, sourceNote);
    m_nameless.reset();
    m_unwritten.reset();
    m_file.close();
    if (m_isSliced) SliceCheckpoints::store().removeDownload(m_lsid);
}

int DownloadInProgress::check(const std::function<bool()>& isStopped) {
    if (m_unwritten) return TransferResult::Success;
    int code = open();
    if (code != TransferResult::Success) return code;
    if (m_file.size() != m_source.size) {
        CLOUD_LOG(level::critical) << m_file.fileName()
                                   << ",downloadFile size not match. local size = " << m_file.size()
                                   << ", cloud size = " << m_source.size;
        discard();
        return TransferResult::SizeMismatch;
    }
    code = compareHash(isStopped);
    if (code == TransferResult::HashMismatch) discard();
    return code;
}

int DownloadInProgress::compareHash(const std::function<bool()>& isStopped) {
    if (m_source.contentHash.isEmpty()) return TransferResult::Success;
    if (!hasUsableHash(m_source)) {
        CLOUD_LOG(level::warning) << m_file.fileName()
                                  << ",unsupported contentHashAlgorithm = " << m_source.contentHashAlgorithm
                                  << ", skip hash check.";
        return TransferResult::Success;
    }
    if (m_isUnlocked) m_isVouchedFor = false;
    if (m_isSliced && m_isVouchedFor && m_source.size > hashAlwaysUpTo) return TransferResult::Success;
    FileDigest digest;
    if (const auto known = std::move(m_streamHash); known && m_isVouchedFor && m_streamed == m_source.size) {
        digest.outcome = FileDigest::Made;
        digest.text = known->finish();
    } else {
        FileDigestRequest request;
        request.path = m_file.fileName();
        request.algorithm = algorithmOf(m_source);
        request.isOwnFile = request.staysHere = true;
        request.stop = isStopped;
        digest = digestFile(request);
    }
    if (digest.outcome == FileDigest::Stopped) return TransferResult::StopRequested;
    if (digest.outcome != FileDigest::Made) return TransferResult::Failed;  // can't read the file now: keep its bytes
    if (hasHash(m_source, digest.text)) return TransferResult::Success;
    CLOUD_LOG(level::critical) << m_file.fileName() << ",downloadFile hash not match. local hash = " << digest.text
                               << ", cloud hash = " << m_source.contentHash;
    return TransferResult::HashMismatch;
}

void DownloadInProgress::discard() {
    m_nameless.reset();
    if (m_isSliced) SliceCheckpoints::store().removeDownload(m_lsid);
    // Delete the file before it is closed, because closing ends its lock. If a stop has deleted it already, the path
    // may belong to a new file of another download.
    if (isInPlace(m_file)) QFile::remove(m_file.fileName());
    m_file.close();
}
