#pragma once
// Uploads or downloads a whole folder with the library, and compares that with other programs. Each runs in a process
// of its own. A ratio below 1 means that the library needs less. The service runs in this process. So its processor
// time isn't counted, but the programs that use it have to wait for its answers.
//
// The library finds the files, creates their folder and tasks, hashes them, stores its rows, and forces each download
// to the local disk. rclone finds the files, too, but uses a server of its own. curl and aria2c get a list of all
// addresses beforehand and only transfer the bytes.
#include <QDir>
#include <QTemporaryDir>
#include <map>

#include "bench/measure.h"
#include "service/cloud.h"

struct FolderJob {
    bool isDownload;
    int files;
    qint64 size;  // of each file
    const char* name;
    std::vector<std::string> others;  // of "aria2c", "curl --parallel" and "rclone". aria2c can only download
    int ownTransfers = 10;            // how many files the library transfers at a time
    int otherTransfers = 10;          // the same for rclone and aria2c
};

class FolderComparison {
public:
    static constexpr char Loopback[] = "127.0.0.1";
    // The servers listen on `address`. If that isn't Loopback, they are far away, and the library only uses the personal
    // disk.
    explicit FolderComparison(const FolderJob& job, const QString& address = Loopback);

    // Returns whether the files of a contestant are deleted before the next one runs. Thousands of small files stay
    // until the end, because file systems create files more slowly after a large deletion.
    bool isTidied() const { return job.files < 100; }

    void run(int rounds);  // throws an exception if a contestant fails or leaves wrong files
    void print() const;
    Cost ownCost() const { return median(costs.at(places[0].name)); }  // what the library needs on the personal disk
    Cloud& cloud() { return service; }

private:
    // The server for rclone.
    class RcloneServer {
    public:
        RcloneServer(const QString& host, const QString& folder, bool isDownload);
        ~RcloneServer();
        QStringList options;  // arguments for "rclone copy"
        QString remote;

    private:
        pid_t process;
    };
    // A drive at the service. The library uploads the folder to it, or downloads it from there.
    struct Place {
        const char* name;
        Drive drive;
        QStringList words;  // transferFolder()'s argument PLACE; empty for the personal disk
    };
    struct Served {
        int requests;
        double processorSeconds;
    };

    const Place* placeOf(const std::string& name) const;
    QStringList names() const;
    void renewSource();
    void offer();
    QStringList prepare(const std::string& name);
    QStringList ours(const Place& place);
    QStringList rclone();
    QStringList curl();
    QStringList aria2c();
    QString received() const;
    QString uploadedFolder() const;
    void check(const std::string& name);
    FileTree uploaded(const Drive& drive) const;
    void printOthers(const Cost& own) const;

    const FolderJob job;
    const QTemporaryDir home{QDir::current().filePath("bench-folder-XXXXXX")};  // not in /tmp, which may be in memory
    const QString folder;                                                       // its path
    QString source, target;  // local folders: the files of this round, and the downloads of this contestant
    const QString data, list;
    RcloneServer rcloneServer;
    Cloud service;
    std::vector<Place> places{{"ours", service.drive(), {}}};
    std::map<std::string, std::vector<Cost>> costs;
    std::map<std::string, Served> served;  // by Place::name: the service's work in the last round
    int rcloneUploads = 0, sources = 0, targets = 0;
};
