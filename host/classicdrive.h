#pragma once
// The account's own disk by the older API, with transfers of the classic façade.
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
