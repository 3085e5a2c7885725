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
    bool isTidied() const { return m_job.files < 100; }

    void run(int rounds);  // throws an exception if a contestant fails or leaves wrong files
    void print() const;
    // Returns the time and memory that the library needs on the personal disk (the median of all rounds).
    Cost ownCost() const { return median(m_costs.at(m_places[0].name)); }
    Cloud& cloud() { return m_service; }

private:
    // The server for rclone.
    class RcloneServer {
    public:
        RcloneServer(const QString& host, const QString& folder, bool isDownload);
        ~RcloneServer();
        QStringList options;  // arguments for "rclone copy"
        QString remote;

    private:
        pid_t m_process;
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

    const FolderJob m_job;
    const QTemporaryDir m_home{QDir::current().filePath("bench-folder-XXXXXX")};  // not in /tmp, which may be in memory
    const QString m_folder;                                                       // its path
    QString m_source, m_target;  // local folders: the files of this round, and the downloads of this contestant
    const QString m_data, m_list;
    RcloneServer m_rcloneServer;
    Cloud m_service;
    std::vector<Place> m_places{{"ours", m_service.drive(), {}}};
    std::map<std::string, std::vector<Cost>> m_costs;
    std::map<std::string, Served> m_served;  // by Place::name: the service's work in the last round
    int m_rcloneUploads = 0, m_sources = 0, m_targets = 0;
};
