#pragma once
// Reads and answers the requests of one connection, one after the other. Only the connection's thread uses it.
#include "service/http/server.h"

namespace cloudservice {

class Exchange {
public:
    Exchange(Stream& stream, Site& site, const QString& module, bool secure);

    // Reads one request and answers it. Returns false if the connection must end.
    bool serve();

private:
    bool readHead(QByteArray& head);
    bool parse(const QByteArray& head, Request& request);
    bool readBody(const std::function<bool(const char* data, qint64 size)>& sink);
    bool readWholeBody(Request& request);

    bool refuse(int status, const QByteArray& why);
    bool send(const Response& response);
    bool sendContent(const Response& response);
    // Transfers `size` bytes by calling `piece`, normally once. If a test has asked for faults, the bytes go slowly in
    // many pieces, or the connection ends after some of them.
    bool pass(qint64 size, const std::function<bool(qint64 offset, qint64 size)>& piece);
    bool end(End how);

    Stream& m_stream;
    Site& m_site;
    const QString m_module;
    const bool m_secure;

    // The bytes from m_first to m_last (excluded) have been read from the connection, but not used yet.
    const std::unique_ptr<char[]> m_buffer;
    size_t m_first = 0, m_last = 0;

    // State of the current request:
    Trouble m_trouble;
    qint64 m_bodyLeft = 0;
    bool m_continueExpected = false;
    bool m_closing = false;  // the connection will be closed after this answer
    bool m_over = false;     // the connection has ended, so no answer can be sent
};

}  // namespace cloudservice
