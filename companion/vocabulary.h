#pragma once
// The messages that a host may send to a companion, and the answers. A message is a word, after which a JSON object may
// follow.
#include <QByteArray>
#include <QJsonObject>
#include <QMap>

namespace companion {

struct Word {
    // The members that the object after the word must have, with blanks between their names. A name that ends in "#" is
    // a number, one in "[" a list, all others are texts. One that ends in "?" is a text that may be missing. "*" alone
    // allows any object. Null: no object may follow.
    const char* members;
    // The answer's member "var", as JSON. "$account" stands for the account that the host has logged in. Null: the
    // answer is the message itself.
    const char* answer;
};

struct Link {
    enum Layout { Indented, Compact };

    // Names of the shared texts with the companion's and the host's port, and of the event that says that the companion
    // is ready. Null if host and companion don't use them. Then they get the ports in another way.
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
