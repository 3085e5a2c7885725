#include "platform/loopback.h"

#include <unistd.h>

#include <QByteArray>
#include <QList>
#include <QMap>
#include <vector>

#include "platform/systemfiles.h"

namespace {
struct Address {
    QByteArray host;
    quint16 port = 0;
};
// Socket number 0: nobody holds it. It hasn't been accepted yet, or has been closed; root then counts as its user.
struct Socket {
    Address local, remote;
    bool isListening = false;
    uint user = 0;
    quint64 number = 0;

    bool isTrusted() const { return number != 0 && (user == geteuid() || user == 0); }
};

Address addressIn(const QByteArray& column) {
    const int colon = column.indexOf(':');
    return {column.left(colon), quint16(column.mid(colon + 1).toUInt(nullptr, 16))};
}

// The columns: number, local address and port, remote ones, state, two queues, timer, retries, user, timeout,
// socket number.
std::vector<Socket> socketsAt(quint16 localPort) {
    const QByteArray port = ':' + QByteArray::number(localPort, 16).toUpper().rightJustified(4, '0') + ' ';
    std::vector<Socket> sockets;
    for (const char* table : {"/proc/net/tcp", "/proc/net/tcp6"})
        for (const QByteArray& line : readSystemFile(table).split('\n')) {
            if (!line.contains(port)) continue;
            const QList<QByteArray> columns = line.simplified().split(' ');
            if (columns.size() < 10) continue;
            const Socket socket{addressIn(columns[1]), addressIn(columns[2]), columns[3] == "0A", columns[7].toUInt(),
                                columns[9].toULongLong()};
            if (socket.local.port == localPort) sockets.push_back(socket);
        }
    return sockets;
}

// 127.0.0.1 as the tables write it, then what a listener may have in its place. A connection goes to the one whose
// address says most.
const QMap<QByteArray, int>& loopbackHosts() {
    static const QMap<QByteArray, int> precisions{{"0100007F", 3},
                                                  {"0000000000000000FFFF00000100007F", 3},
                                                  {"00000000", 2},
                                                  {"00000000000000000000000000000000", 1}};
    return precisions;
}
bool isLoopback(const Address& address) {
    return loopbackHosts().value(address.host) == 3;
}

Socket otherEnd(quint16 ownPort, quint16 peersPort) {
    for (const Socket& socket : socketsAt(peersPort))
        if (!socket.isListening && socket.remote.port == ownPort && isLoopback(socket.local) &&
            isLoopback(socket.remote))
            return socket;
    return {};
}
}  // namespace

bool loopback::isTrustedCaller(quint16 ownPort, quint16 callersPort) {
    return otherEnd(ownPort, callersPort).isTrusted();
}

bool loopback::isTrustedListener(quint16 ownPort, quint16 listenersPort) {
    const Socket accepted = otherEnd(ownPort, listenersPort);
    return accepted.number ? accepted.isTrusted() : hasTrustedListener(listenersPort);
}

bool loopback::hasTrustedListener(quint16 port) {
    Socket best;
    int precision = 0;
    for (const Socket& socket : socketsAt(port))
        if (const int own = loopbackHosts().value(socket.local.host); socket.isListening && own > precision) {
            best = socket;
            precision = own;
        }
    return best.isTrusted();
}
