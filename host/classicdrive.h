#pragma once
// The personal disk, but by the classic API. Its transfers are those of the classic façade, ICloud.
#include "host/personaldrive.h"

class ClassicDrive : public PersonalDrive {
public:
    Item root() const override;
    QVector<Item> list(const Item& folder) const override;
    QString nameAtService(const CloudFileBase& sent, const Item& folder) const override;
    TaskKeeper::Kind keeper() const override { return TaskKeeper::Classic; }
    int upload(QVector<QString>& paths, const Item& folder) const override;
    int download(const QVector<CloudH5DownloadRequest>& requests, const QString& folder) const override;
};
