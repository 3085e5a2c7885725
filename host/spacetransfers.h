#pragma once
// Files and whole folders between this machine and a space that is shared, one after the other, with a line
// for each file. One that can't be moved doesn't keep the others from it; the failure at the end says how
// many there were. What would meet every file (no network, an ended login, Ctrl+C) ends all at once.
#include "host/spacedrive.h"

class SpaceTransfers {
public:
    explicit SpaceTransfers(const SpaceDrive& drive) : drive(drive) {}

    void put(const QStringList& paths, const RemoteDrive::Item& folder);
    void get(const QVector<RemoteDrive::Item>& items, const QString& folder);
    void finish() const;  // throws the failure, if there was one

private:
    template <class Work>
    void attempt(const Work& work);

    const SpaceDrive& drive;
    int failures = 0;
};
