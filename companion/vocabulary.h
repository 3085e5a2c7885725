#pragma once
// The messages that a host may send to a companion, and the answers. A message is a word, after which a JSON object may
// follow.
#include <QByteArray>
#include <QJsonObject>
#include <QMap>

namespace companion {

struct Word {
    // Names of the members that the message's JSON object must have, with blanks between them. "#" after a name stands
    // for a number, "[" for a list, "?" for a text that may be missing. All others are texts. "*" alone allows any
    // object. Null: the message must have no object.
    const char* members;
    // The answer's member "var", as JSON. "$account" stands for the account that the host has logged in. Null: the
    // companion sends the message itself back.
    const char* answer;
};

struct Link {
    enum Layout { Indented, Compact };

    // Names of the shared texts in which the companion and the host publish their ports, and of the event that the
    // companion sets when it is ready. Null if this link has none.
    const char* ownPort;
    const char* hostPort;
    const char* readyEvent;
    // How the host writes its JSON objects. In compact ones the members must have the same order as in Word::members.
    Layout layout;
    QMap<QByteArray, Word> words;
};

extern const Link SyncFolder, BackupDisk, MountedDisk, ServiceChannel;

// Returns what is wrong with a message, as a text for the answer. Returns an empty text if nothing is.
QByteArray complaint(const Link& link, const QByteArray& word, const QByteArray& body);

}  // namespace companion
