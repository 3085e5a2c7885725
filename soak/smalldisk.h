#pragma once
// A disk of the player's own, which fills up and empties. Where the system lets no user have one, a plain
// folder.
#include <QString>

class SmallDisk {
public:
    // At the beginning of the process, while it has one thread: its mounts become its own affair.
    static void askForOne();

    explicit SmallDisk(const QString& path);
    ~SmallDisk();  // its files go with it
    SmallDisk(const SmallDisk&) = delete;
    SmallDisk& operator=(const SmallDisk&) = delete;

    bool isReal() const { return m_isReal; }
    const QString& path() const { return m_path; }
    void leaveRoom(qint64 bytes = Plenty);  // beside what is there
    void keepFiles();                       // in a plain folder of the same name

private:
    static constexpr qint64 Plenty = qint64(8) << 30;  // of memory, if somebody writes that much
    const QString m_path;
    bool m_isReal;
};
