#pragma once
// The process of a companion that this library starts. Its program lies in the host's folder. A running process of this
// user is found by the name of its program file, even if it lies in another folder.
//
// Any thread may call any member. Threads that start or end a process wait for each other, also if they belong to
// different hosts.
#include <functional>

#include "platform/processes.h"

class CompanionProcess {
public:
    explicit CompanionProcess(const QString& executable) : m_executable(executable) {}

    ProcessEntry running() const { return findProcess(m_executable); }

    // These return false if the process couldn't be started.
    bool startUnlessRunning() const;
    bool restart() const;  // kills a running process first
    // kills the process `silent` first; if another one runs instead, keeps that
    bool startInPlaceOf(const ProcessEntry& silent) const;
    bool stop() const;  // true: it ran, and has ended

private:
    bool start(const std::function<bool(const ProcessEntry&)>& hasToGo) const;

    const QString m_executable;
};
