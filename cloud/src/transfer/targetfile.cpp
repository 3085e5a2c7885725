#include "targetfile.h"

#include "base/files/cxfileinfo.h"
#include "base/log.h"
#include "platform/filebytes.h"
#include "platform/filetruth.h"
#include "platform/privacy.h"
#include "platform/systemerror.h"
#include "transfer/transferresult.h"

std::shared_ptr<TargetFile> TargetFile::open(const QString& path, Missing missing, int& result) {
    auto target = std::make_shared<TargetFile>();
    QIODevice::OpenMode mode = QIODevice::ReadWrite | QIODevice::Unbuffered;
    if (missing == Refuse) mode |= QIODevice::ExistingOnly;
    target->m_file.setFileName(path);
    if (openDirectly(target->m_file, mode, 0666)) return target;
    const QString reason = systemErrorText(lastSystemError());
    result = IsFileInUse(path) ? TransferResult::FileInUse : TransferResult::Failed;
    CLOUD_LOG(level::critical) << " can't open " << path << ": " << reason;
    return nullptr;
}

bool TargetFile::write(const FileBytes* pieces, int count, qint64 offset) {
    return writeFileAt(m_file.handle(), pieces, count, offset);
}

bool TargetFile::reserve(qint64 offset, qint64 size) { return reserveFileSpace(m_file.handle(), offset, size); }

bool TargetFile::isInPlace() const { return ::isInPlace(m_file); }
