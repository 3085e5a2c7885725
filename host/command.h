#pragma once
// The commands of the shell. To add one, write a function and a line in the table of commands.cpp.
#include <functional>

#include "host/login.h"

struct Command {
    enum Needs { Nothing, Settings, Login };

    const char* name;
    const char* arguments;  // as the help shows them: "[NAME]" is optional, "NAME..." may be repeated
    const char* summary;
    Needs needs;
    std::function<void(const Options&, const QStringList& arguments)> run;

    bool takes(int argumentCount) const;
};

const QVector<Command>& allCommands();
const Command* findCommand(const QString& name);

// Runs several other commands one after the other, with a service and files of its own, which are removed in the end.
void demo(const Options&, const QStringList&);

void showSync(const Options&, const QStringList& arguments);
void showWebPage(const Options&, const QStringList& arguments);
void sendLog(const Options&, const QStringList&);
