#pragma once
// What a user can ask for. A new command is a function and one line in the table of commands.cpp.
#include <functional>

#include "host/login.h"

struct Command {
    enum Needs { Nothing, Settings, Login };

    const char* name;
    const char* arguments;  // as shown to the user; [LEFT OUT], MANY...
    const char* summary;
    Needs needs;
    std::function<void(const Options&, const QStringList& arguments)> run;

    bool takes(int argumentCount) const;
};

const QVector<Command>& allCommands();
const Command* findCommand(const QString& name);

// The other commands, one after the other, against a service and with files that are made for it and gone
// afterwards.
void demo(const Options&, const QStringList&);

void showSync(const Options&, const QStringList& arguments);
void showWebPage(const Options&, const QStringList& arguments);
void sendLog(const Options&, const QStringList&);
