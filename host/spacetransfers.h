#pragma once
// Files and whole folders between this machine and a space that is shared, one after the other, with a line
// for each file. One that can't be moved doesn't keep the others from it; the failure at the end says how
// many there were. What would meet every file (no network, an ended login, Ctrl+C) ends all at once.
#include "host/failure.h"
#include "host/spacedrive.h"

class SpaceTransfers {
public:
    explicit SpaceTransfers(const SpaceDrive& drive) : drive(drive) {}

    void put(const QString& path, const RemoteDrive::Item& folder);
    void get(const RemoteDrive::Item& item, const QString& folder);
    void finish() const;  // throws the failure, if there was one

private:
    using Item = RemoteDrive::Item;
    void putInto(const Item& folder, const QString& path,
                 const Item& present);  // what has its name there, if anything
    void getAs(const Item& item, const QString& path);
    template <class Work>
    void attempt(const Work& work);

    const SpaceDrive& drive;
    int failures = 0;
};
