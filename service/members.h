#pragma once
// Who is in a family or group, and what they may do there.
#include <QString>
#include <QVector>

struct Member {
    enum Role { Reader, Writer, Owner };

    QString account;
    Role role = Writer;
    QString nickname = {};
};
using Members = QVector<Member>;
