#pragma once
// A file in memory by which processes of one user find each other: behind events, behind shared texts.
//
// It lives as long as any process has it open: whoever is the first finds it empty, and the last one takes it
// away, also when it exits with the object still there. Programs with another configuration folder (XDG_CONFIG_HOME)
// have files of their own.
#include <QByteArray>
#include <QString>

class SharedFile {
public:
    // Any name will do, also with separators; each kind has names of its own.
    SharedFile(const QString& kind, const QString& name);
    ~SharedFile();
    Q_DISABLE_COPY(SharedFile)

    int handle() const { return file; }  // -1: it can't be had

private:
    class Open;
    void leave() const;

    QByteArray folder, path;
    int file = -1;
};
