#pragma once
// A file that gets its name only when it is complete. So other programs never see half of it, and nothing is left if
// the process is killed. It also saves time with many files: the folder isn't changed for a temporary name first, and
// only one thread at a time can change a folder.
#include <QString>

class NamelessFile {
public:
    // Creates a file in the folder, with the usual permissions of new files there.
    explicit NamelessFile(const QString& folder);
    ~NamelessFile();
    Q_DISABLE_COPY(NamelessFile)

    int handle() const { return file; }  // below 0 if it can't be created: not every file system can do that
    // Gives the file this path, which must be in the same folder. Returns false and changes nothing if the path is
    // already taken.
    bool takeName(const QString& path);

private:
    const int file;
};
