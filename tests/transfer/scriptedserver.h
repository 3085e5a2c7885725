/*
 * Records what each connection sends and, once a request is whole, writes the given pieces one
 * after another. Everything runs in Qt callbacks, so the thread that made the server must run an
 * event loop while a client waits. Connections should come one at a time, because incoming bytes
 * go to the newest entry of `requests`.
 */
#pragma once
// Answers each request with the same bytes, in pieces, on the test's own thread.
#include <QTcpServer>
#include <QTcpSocket>
#include <QTimer>

class ScriptedServer {
public:
    explicit ScriptedServer(QList<QByteArray> pieces, bool closes = false)
        : m_pieces(std::move(pieces)), m_closes(closes) {
        m_server.listen(QHostAddress::LocalHost);
        QObject::connect(&m_server, &QTcpServer::newConnection, [this] {
            QTcpSocket* const socket = m_server.nextPendingConnection();
            requests.append(QByteArray());
            QObject::connect(socket, &QTcpSocket::readyRead, [this, socket] {
                requests.last() += socket->readAll();
                if (isWhole(requests.last())) answer(socket, 0);
            });
        });
    }
    QString address(const QString& path) const {
        return QString("127.0.0.1:%1%2").arg(m_server.serverPort()).arg(path);
    }

    QList<QByteArray> requests;  // one for each connection

private:
    static bool isWhole(const QByteArray& request) {
        const int headEnd = request.indexOf("\r\n\r\n"), length = request.indexOf("Content-Length: ");
        if (headEnd < 0) return false;
        // 16 is the length of "Content-Length: ", so this takes the digits up to the end of the
        // line. Without the field the body counts as empty.
        const int bodySize =
            length < 0 ? 0 : request.mid(length + 16, request.indexOf('\r', length) - length - 16).toInt();
        return request.size() == headEnd + 4 + bodySize;
    }

    void answer(QTcpSocket* socket, int piece) {
        if (piece == m_pieces.size()) {
            // Unless m_closes is set, the connection stays open after the last piece, and the
            // client must tell from the answer itself where it ends.
            if (m_closes) socket->disconnectFromHost();
            return;
        }
        socket->write(m_pieces[piece]);
        socket->flush();
        // The flush and the pause let the client receive the pieces separately. As the timer's
        // context, the socket cancels the rest if it is destroyed.
        QTimer::singleShot(1, socket, [=] { answer(socket, piece + 1); });
    }

    const QList<QByteArray> m_pieces;
    const bool m_closes;
    QTcpServer m_server;
};
