#pragma once
// The inside of a Cloud object: the server, the request handlers and their data.
#include <QTemporaryDir>
#include <deque>

#include "service/api/api.h"
#include "service/cloud.h"
#include "service/http/authority.h"
#include "service/http/server.h"

class Cloud::Running : private cloudservice::Site {
public:
    explicit Running(const Options& options);
    ~Running() override { server.stop(); }

    void add(cloudservice::Rule::Kind kind, const Requests& requests,
             const std::function<void(cloudservice::Rule&)>& fill = {});
    void change(const Requests& requests, const std::function<void(cloudservice::Response&)>& how) {
        add(cloudservice::Rule::Kind::Change, requests, [&](cloudservice::Rule& rule) { rule.change = how; });
    }
    void end(cloudservice::End how, qint64 bytes, const Requests& requests);

    QTemporaryDir temporary;
    const QString folder;
    QString caFile, expired, forAnotherHost;
    cloudservice::Backend backend{folder};
    cloudservice::Api api{backend};
    cloudservice::Server server;

    mutable std::mutex mutex;    // guards the members below
    int period = 0;              // raised by forgetRequests(); requests from older periods aren't counted
    QHash<QString, int> counts;  // number of requests by path
    std::deque<Seen> latest;

private:
    cloudservice::Trouble trouble(cloudservice::Request& request) override;
    bool streams(const cloudservice::Request& request) override;
    cloudservice::Response answer(cloudservice::Request& request) override;
    void answering(const cloudservice::Request& request, int status) override;
};
