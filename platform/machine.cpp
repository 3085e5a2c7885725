#include "platform/machine.h"

#include <systemd/sd-id128.h>

#include <QDir>
#include <QtEndian>

#include "platform/systemfiles.h"

namespace {
// Looks up the name of a PCI device in Debian's list. There a vendor's line begins with its id of four digits. The
// lines of its devices follow, each after one tab.
QString pciName(const QByteArray& names, const QByteArray& vendor, const QByteArray& device) {
    const int vendorLine = names.indexOf('\n' + vendor + "  ");
    if (vendorLine < 0) return {};
    const auto restOfLine = [&](int from) { return names.mid(from, names.indexOf('\n', from) - from).trimmed(); };
    const QByteArray vendorName = restOfLine(vendorLine + 1 + vendor.size());
    const QByteArray deviceMark = "\n\t" + device + "  ";
    for (int line = names.indexOf('\n', vendorLine + 1); line >= 0; line = names.indexOf('\n', line + 1)) {
        const char next = line + 1 < names.size() ? names[line + 1] : '\0';
        if (next != '\t' && next != '#') break;  // the next vendor begins: the device isn't in the list
        if (names.mid(line, deviceMark.size()) == deviceMark)
            return QString::fromUtf8(vendorName + ' ' + restOfLine(line + deviceMark.size()));
    }
    return QString::fromUtf8(vendorName);
}
}  // namespace

bool readProcessorTimes(ProcessorTimes& times) {
    const QByteArray all = readSystemFile("/proc/stat");
    const QList<QByteArray> columns = all.left(all.indexOf('\n')).simplified().split(' ');
    // Columns: cpu, user, nice, system, idle, waiting for disks, interrupts, soft interrupts, taken by other virtual
    // machines. The columns after these aren't added, because user and nice contain them.
    constexpr int idle = 4, waiting = 5, last = 8;
    if (columns.size() <= last || columns[0] != "cpu") return false;
    ProcessorTimes read;
    for (int i = 1; i <= last; ++i) read.total += columns[i].toULongLong();
    read.idle = columns[idle].toULongLong() + columns[waiting].toULongLong();
    times = read;
    return true;
}

int processorLoad(const ProcessorTimes& before, const ProcessorTimes& after) {
    const qint64 total = qint64(after.total - before.total);
    const qint64 idle = qint64(after.idle - before.idle);  // below 0 if the kernel's count has stepped back a little
    return total <= 0 ? 0 : int(qBound<qint64>(0, (total - idle) * 100 / total, 100));
}

bool readMemorySizes(MemorySizes& sizes) {
    const QByteArray text = readSystemFile("/proc/meminfo");
    const qint64 total = kilobytesIn(text, "MemTotal:");
    if (total <= 0) return false;
    sizes = {qMax<qint64>(0, kilobytesIn(text, "MemAvailable:")) * 1024, total * 1024};
    return true;
}

QString processorName() {
    for (const QByteArray& line : readSystemFile("/proc/cpuinfo").split('\n'))
        if (line.startsWith("model name")) return QString::fromUtf8(line.mid(line.indexOf(':') + 1).trimmed());
    return {};
}

QString productName() {
    QByteArray name = readSystemFile("/sys/class/dmi/id/product_name").trimmed();
    if (name.isEmpty()) name = readSystemFile("/proc/device-tree/model").replace('\0', "").trimmed();
    return QString::fromUtf8(name);
}

QStringList graphicsAdapters() {
    const QByteArray displayClass = "0x03";
    const QString folder = "/sys/bus/pci/devices/";
    QByteArray names;
    QStringList adapters;
    for (const QString& slot : QDir(systemPath(folder)).entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        if (!readSystemFile(folder + slot + "/class").startsWith(displayClass)) continue;
        if (names.isEmpty()) names = '\n' + readSystemFile("/usr/share/misc/pci.ids");
        const QByteArray vendor = readSystemFile(folder + slot + "/vendor").trimmed().mid(2);
        const QByteArray device = readSystemFile(folder + slot + "/device").trimmed().mid(2);
        const QString name = pciName(names, vendor, device);
        adapters += name.isEmpty() ? "PCI " + QString::fromLatin1(vendor + ':' + device) : name;
    }
    return adapters;
}

QString machineId() {
    // The system's own id should not leave the machine. So this id is derived from it for this program alone.
    const sd_id128_t program = SD_ID128_MAKE(3e, 51, 0c, 9d, 7a, 64, 4f, 0e, 9b, 2c, 18, d5, f0, 66, a7, 43);
    sd_id128_t id{};
    if (sd_id128_get_machine_app_specific(program, &id) < 0) return {};
    QByteArray text = QByteArray(reinterpret_cast<const char*>(id.bytes), sizeof id.bytes).toHex().toUpper();
    for (const int hyphen : {20, 16, 12, 8}) text.insert(hyphen, '-');
    return QString::fromLatin1(text);
}
