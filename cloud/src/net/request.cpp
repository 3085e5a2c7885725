#include "net/request.h"

#include <QJsonDocument>
#include <QMutex>

#include "platform/lasting.h"

namespace {
// Made on first use: descriptions are built while the library loads, in no fixed order.
struct Register {
    QMutex mutex;
    QVector<const Request*> types;
};
Register& known() { return lasting<known>(); }
void enter(const Request* type) {
    QMutexLocker lock(&known().mutex);
    known().types.append(type);
}
}  // namespace

Request::Request(const char* name, const char* path) : name(name), path(path) { enter(this); }

Request::Request(const Request& other) : Request(other, other.name) {}

Request::Request(const Request& other, const char* name) : RequestOptions(other), name(name), path(other.path) {
    enter(this);
}

Request::~Request() {
    QMutexLocker lock(&known().mutex);
    known().types.removeOne(this);
}

QVector<const Request*> Request::all() {
    QMutexLocker lock(&known().mutex);
    return known().types;
}

Call::Call(const QJsonObject& json) : body(QJsonDocument(json).toJson()) {}
