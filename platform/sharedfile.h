#pragma once
// A file in shared memory that processes of one user find by its name. Events and shared texts are made with it.
//
// The first process that opens the file finds it empty. The last one removes it, even if it exits without destroying
// the object. Programs with another configuration folder (XDG_CONFIG_HOME) have files of their own.
#include <QByteArray>
#include <QString>

class SharedFile {
public:
    // The name may have any characters, also slashes. `kind` is "event" or "text", so that an event and a text can have
    // the same name.
    SharedFile(const QString& kind, const QString& name);
    ~SharedFile();
    Q_DISABLE_COPY(SharedFile)

    int handle() const { return m_file; }  // -1: the file can't be opened

private:
    class Open;
    void leave() const;

    QByteArray m_folder, m_path;
    int m_file = -1;
};
