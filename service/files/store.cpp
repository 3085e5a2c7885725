#include "service/files/store.h"

#include <QDir>
#include <QFile>
#include <stdexcept>

namespace cloudservice {

QString Store::newFile(qint64 size) {
    const int number = ++m_last;
    // Put at most a thousand files into one folder, so that no folder gets very large.
    const QString place = QString("%1/files/%2").arg(m_folder).arg(number / 1000);
    QFile file(place + '/' + QString::number(number));
    const bool isOpen = file.open(QIODevice::WriteOnly) || (QDir().mkpath(place) && file.open(QIODevice::WriteOnly));
    return isOpen && (size == 0 || file.resize(size)) ? file.fileName() : QString();
}

ContentPtr Store::keep(const QByteArray& bytes) {
    QFile file(newFile(0));
    if (!file.open(QIODevice::WriteOnly) || file.write(bytes) != bytes.size() || !file.flush())
        throw std::runtime_error("The service can't write into " + m_folder.toStdString());
    file.close();
    return Content::ofFile(file.fileName());
}

}  // namespace cloudservice
