#pragma once
// Files and whole folders between this machine and the cloud, with a line for each file.
//
// A file that can't be moved doesn't keep the others from it; the first such failure is thrown at the end.
// What would meet every file (no network, an ended login, Ctrl+C) ends all at once.
#include "host/failure.h"
#include "host/remotedrive.h"

class Transfers {
public:
    explicit Transfers(const RemoteDrive& drive);

    void put(const QString& path, const QString& remoteFolder);
    void get(const QString& remotePath, const QString& folder);

private:
    using Item = RemoteDrive::Item;
    void putFile(const QString& path, const QString& shown, const Item& folder, const Item& present);
    void putFolder(const QString& path, const QString& shown, const Item& folder);
    void getFile(const Item& file, const QString& shown, const QString& path);
    void getFolder(const Item& folder, const QString& shown, const QString& path);
    // Does the work for one file or folder and notes its failure.
    template <class Work>
    void attempt(const Work& work);
    void finish() const;

    const RemoteDrive& drive;
    QVector<Failure> failures;
};
