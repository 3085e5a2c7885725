#include "net/request.h"

#include <QJsonDocument>

#include "base/async/guarded.h"
#include "platform/lasting.h"

namespace {
// Created at the first use: Requests are static objects of many files, which are created in no fixed order.
Guarded<QVector<const Request*>>& known() { return lasting<known>(); }
}  // namespace

Request::Request(const char* name, const char* path) : name(name), path(path) { known()->append(this); }

Request::Request(const Request& other) : Request(other, other.name) {}

Request::Request(const Request& other, const char* name) : RequestOptions(other), name(name), path(other.path) {
    known()->append(this);
}

Request::~Request() { known()->removeOne(this); }

QVector<const Request*> Request::all() { return known().get(); }

Call::Call(const QJsonObject& json) : body(QJsonDocument(json).toJson()) {}
