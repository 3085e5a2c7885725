#pragma once
// A file that gets its name only when it is complete. So other programs never see half of it, and nothing is left if
// the process is killed. This is also faster than a temporary name: the folder is changed only once for each file, and
// only one thread at a time can change a folder.
#include <QString>

class NamelessFile {
public:
    // Creates a file in the folder, with the usual permissions of new files there.
    explicit NamelessFile(const QString& folder);
    ~NamelessFile();
    Q_DISABLE_COPY(NamelessFile)

    int handle() const { return m_file; }  // below 0 if it can't be created: not every file system can do that
    // Gives the file this path, which must be in the folder where the file was created. Returns false and changes
    // nothing if the path is already taken.
    bool takeName(const QString& path);

private:
    const int m_file;
};
