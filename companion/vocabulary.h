#pragma once
// What a host may ask a companion, word by word: what each message has to hold, and what it is answered.
#include <QByteArray>
#include <QJsonObject>
#include <QMap>

namespace companion {

struct Word {
    // The members of the object behind the word, with a mark at those that are no text: "#" a number, "[" a
    // list.
    // "?": it may be missing. "*": whatever the host likes. Null: there is no object.
    const char* members;
    // The answer's "var" as JSON, in which "$account" is the account that the companion was handed.
    // Null: the message itself comes back.
    const char* answer;
};

struct Link {
    enum Layout { Indented, Compact };

    // The texts and the event by which both sides find each other. Null: somebody tells them.
    const char* ownPort;
    const char* hostPort;
    const char* readyEvent;
    Layout layout;  // of the host's objects; compact ones keep their members in the order given here
    QMap<QByteArray, Word> words;
};

extern const Link SyncFolder, BackupDisk, MountedDisk, ServiceChannel;

// What is wrong with a message, for whoever sent it. Empty: nothing.
QByteArray complaint(const Link& link, const QByteArray& word, const QByteArray& body);

}  // namespace companion
