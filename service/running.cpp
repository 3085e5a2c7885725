/*
 * Sets the service up and handles its requests. The constructor stores the authority's
 * certificate, opens the listeners, enters their addresses in the backend and then starts the
 * server. For a request, trouble() applies the fault rules, answer() gets the response from the
 * API, and answering() records it. The mutex guards only the period and the records.
 */
#include "service/running.h"

#include <QDir>
#include <QLocale>
#include <stdexcept>

using namespace cloudservice;

// OwnModules have addresses of their own. MainModules all have the addresses that http() and https() return.
static const QStringList OwnModules{"personal", "family", "shareGroup", "group", "mount"};
static const QStringList MainModules{"user", "album", "vrex"};

// Members are initialized in the order of their declaration: temporary before folder, which may
// take its path, and folder before backend, which is built from it.
Cloud::Running::Running(const Options& options)
    : folder(options.folder.isEmpty() ? temporary.path() : options.folder), server(*this, options.address) {
    QDir().mkpath(folder);
    Authority authority(options.address);
    caFile = folder + "/authority.pem";
    QFile file(caFile);
    // Writes are buffered, so an error such as a full disk may only show in flush().
    if (!file.open(QIODevice::WriteOnly) || file.write(authority.pem()) < 0 || !file.flush())
        throw std::runtime_error("The service can't write into " + folder.toStdString());
    file.close();

    // Returns the address with the port really taken, which matters when port 0 asked for any free
    // one.
    const auto listen = [&](const char* scheme, const QString& module, quint16 port, std::shared_ptr<SSL_CTX> tls) {
        const quint16 taken = server.listen(module, port, std::move(tls));
        if (!taken)
            throw std::runtime_error("The service can't listen on port " + std::to_string(port) + " of " +
                                     options.address.toStdString());
        return QString("%1://%2:%3").arg(scheme, options.address).arg(taken);
    };
    const auto good = authority.issue(Authority::Certificate::Good);
    const ModuleAddress main{listen("http", "user", options.httpPort, nullptr),
                             listen("https", "user", options.httpsPort, good)};
    // The ports from the options apply only to these modules. Those in OwnModules get any free
    // ones.
    for (const QString& module : MainModules) backend.modules[module] = main;
    for (const QString& module : OwnModules)
        backend.modules[module] = {listen("http", module, 0, nullptr), listen("https", module, 0, good)};
    expired = listen("https", "user", 0, authority.issue(Authority::Certificate::Expired));
    forAnotherHost = listen("https", "user", 0, authority.issue(Authority::Certificate::ForAnotherHost));
    server.start();
}

void Cloud::Running::add(Rule::Kind kind, const Requests& requests, const std::function<void(Rule&)>& fill) {
    Rule rule;
    rule.kind = kind;
    rule.requests = requests;
    if (fill) fill(rule);
    backend.faults.add(std::move(rule));
}

// The budget is behind a shared pointer, so copies of the rule use up the same one.
void Cloud::Running::end(End how, qint64 bytes, const Requests& requests) {
    add(Rule::Kind::Budget, requests,
        [&](Rule& rule) { rule.budget = std::make_shared<Budget>(how, bytes, requests.count); });
}

Trouble Cloud::Running::trouble(Request& request) {
    {
        // The lock ends before meet(), so a fault that takes long doesn't block answering().
        std::lock_guard lock(mutex);
        request.period = period;
    }
    return backend.faults.meet(request);
}

bool Cloud::Running::streams(const Request& request) { return Addresses::cover(request.path); }

Response Cloud::Running::answer(Request& request) {
    Response response;
    try {
        response = api.answer(request);
    } catch (const std::exception& problem) {
        response = Response::text(500, "text/plain", problem.what());
    }
    // The date follows the service's own clock, and the C locale keeps names English, as in "Sat,
    // 01 Jan 2000 00:00:00 GMT".
    const QDateTime now = backend.spaces.clock.now().toUTC();
    response.headers["Date"] = QLocale::c().toString(now, "ddd, dd MMM yyyy hh:mm:ss 'GMT'").toLatin1();
    return response;
}

void Cloud::Running::answering(const Request& request, int status) {
    constexpr size_t Kept = 1000;
    std::lock_guard lock(mutex);
    // Don't count a request that arrived before the last forgetRequests() and ends only now.
    if (request.period != period) return;
    ++counts[request.path];
    latest.push_back(
        {request.method, request.path, request.site, request.headers, request.body, status, request.secure});
    // Request 1001 pushes out the oldest entry, while counts still includes it.
    if (latest.size() > Kept) latest.pop_front();
}
