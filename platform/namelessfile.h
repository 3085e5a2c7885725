#pragma once
// A file that gets its name when it is complete. Nobody meets half of it, after a kill nothing is left, and its folder,
// which the system lets one thread at a time change, is changed once.
#include <QString>

class NamelessFile {
public:
    explicit NamelessFile(const QString& folder);  // with the permissions that new files get there
    ~NamelessFile();
    Q_DISABLE_COPY(NamelessFile)

    int handle() const { return file; }  // below 0 where the file system knows no such files
    // In the same folder. False, and nothing has changed, when something there has the name.
    bool takeName(const QString& path);

private:
    const int file;
};
