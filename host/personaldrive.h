#pragma once
// The personal disk or the safe box of the account.
#include "host/remotedrive.h"
#include "net/businesstype.h"
#include "net/pds/cloudnetpdsbase.h"

class PersonalDrive : public RemoteDrive {
public:
    // With the session of an open safe box this is the safe box, without one the personal disk.
    explicit PersonalDrive(const QString& session = {})
        : RemoteDrive(session.isEmpty() ? PersonalSpace : SafeBoxSpace, session) {}

    Item root() const override;
    QVector<Item> list(const Item& folder) const override;
    Item makeFolder(const Item& parent, const QString& name) const override;
    void moveInto(const Item& item, const Item& folder) const override;
    void rename(const Item& item, const Item& parent, const QString& name) const override;
    bool canRename() const override { return businessType != SafeBoxSpace; }
    void throwAway(const Item& item) const override;
    QString nameAtService(const CloudFileBase& sent, const Item& folder) const override;

    void copyInto(const Item& item, const Item& folder) const;

protected:
    virtual QSharedPointer<CloudNetPDSBase> client() const;
    // The service moves, deletes and copies in the background. The first three members start that, and lookAfter() asks
    // how far it is.
    virtual qint64 startMove(const QString& id, const QString& folderId, QString& taskId) const;
    virtual qint64 startTrash(const batchTrashData& request, QString& taskId) const;
    virtual qint64 startCopy(const H5TransferContentsPDSParam& request, QString& taskId) const;
    virtual qint64 lookAfter(const QString& taskId, OutAsyncTaskPDSParam& task) const;

private:
    QString targetId(const Item& folder) const;
    void waitFor(const QString& taskId, const QString& about) const;
};
