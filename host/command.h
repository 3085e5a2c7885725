#pragma once
// What a user can ask for. A new command is a function and one line in the table of commands.cpp.
#include <QStringList>
#include <QVector>

#include "host/host.h"

struct Command {
    enum Needs { Nothing, Settings, Login };

    const char* name;
    const char* arguments;  // as shown to the user; [LEFT OUT], MANY...
    const char* summary;
    Needs needs;
    void (*run)(Host& host, const QStringList& arguments);

    bool takes(int argumentCount) const;
};

const QVector<Command>& allCommands();
const Command* findCommand(const QString& name);
