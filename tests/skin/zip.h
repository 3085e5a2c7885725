#pragma once
// Writes archives as an attacker would: with any name, any kind of entry, and any size in the header.
#include <QByteArray>
#include <QVector>

struct ZipEntry {
    QByteArray name, bytes;
    quint32 mode = 0100644;   // a file; 0120777: a symbolic link to the path in `bytes`
    quint32 claimedSize = 0;  // the size in the header; 0: the true one
};

inline QByteArray zip(const QVector<ZipEntry>& entries) {
    const auto number = [](quint32 value, int size) {
        QByteArray bytes;
        for (; size > 0; --size, value >>= 8) bytes += char(value & 0xFF);
        return bytes;
    };
    const auto checksum = [](const QByteArray& bytes) {
        quint32 sum = ~0u;
        for (const char byte : bytes) {
            sum ^= quint8(byte);
            for (int bit = 0; bit < 8; ++bit) sum = (sum >> 1) ^ (sum & 1 ? 0xEDB88320u : 0);
        }
        return ~sum;
    };
    QByteArray files, directory;
    for (const ZipEntry& entry : entries) {
        constexpr quint32 Utf8Name = 0x800, Stored = 0;
        const quint32 size = quint32(entry.bytes.size());
        const QByteArray common = number(Utf8Name, 2) + number(Stored, 2) + number(0, 2) + number(0x21, 2) +
                                  number(checksum(entry.bytes), 4) + number(size, 4) +
                                  number(entry.claimedSize ? entry.claimedSize : size, 4) +
                                  number(quint32(entry.name.size()), 2) + number(0, 2);
        directory += "PK\1\2" + number(0x314, 2) + number(20, 2) + common + number(0, 2) + number(0, 2) + number(0, 2) +
                     number(entry.mode << 16, 4) + number(quint32(files.size()), 4) + entry.name;
        files += "PK\3\4" + number(20, 2) + common + entry.name + entry.bytes;
    }
    const quint32 count = quint32(entries.size());
    return files + directory + "PK\5\6" + number(0, 4) + number(count, 2) + number(count, 2) +
           number(quint32(directory.size()), 4) + number(quint32(files.size()), 4) + number(0, 2);
}
