#pragma once
// The requests of one connection, one after the other. Belongs to the connection's thread.
#include "service/http/server.h"

namespace cloudservice {

class Exchange {
public:
    Exchange(Stream& stream, Site& site, const QString& module, bool secure);

    // Takes one request and answers it; false when the connection is to end.
    bool serve();

private:
    bool readHead(QByteArray& head);
    bool parse(const QByteArray& head, Request& request);
    bool readBody(const std::function<bool(const char* data, qint64 size)>& sink);
    bool readWholeBody(Request& request);

    bool refuse(int status, const QByteArray& why);
    bool send(const Response& response);
    bool sendContent(const Response& response);
    // Moves size bytes in the pieces that the trouble allows: slowly, or only some before the connection
    // ends.
    bool pass(qint64 size, const std::function<bool(qint64 offset, qint64 size)>& piece);
    bool end(End how);

    Stream& stream;
    Site& site;
    const QString module;
    const bool secure;

    const std::unique_ptr<char[]> buffer;  // what was read and not yet used lies between first and last
    size_t first = 0, last = 0;

    // Of the current request:
    Trouble trouble;
    qint64 bodyLeft = 0;
    bool continueExpected = false;
    bool closing = false;  // after this answer
    bool over = false;     // no answer can be given any more
};

}  // namespace cloudservice
