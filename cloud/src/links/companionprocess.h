#pragma once
// The process of a companion that this library starts: a program beside the host's own. It is known by its file name,
// whoever started it and from where.
//
// Any thread may call any member. Those that start or end a process take turns, also with other hosts.
#include <functional>

#include "platform/processes.h"

class CompanionProcess {
public:
    explicit CompanionProcess(const QString& executable) : m_executable(executable) {}

    ProcessEntry running() const { return findProcess(m_executable); }

    // True: one runs.
    bool startUnlessRunning() const;
    bool startAnew() const;                                 // whoever runs goes first
    bool startInPlaceOf(const ProcessEntry& silent) const;  // only this one goes; another one is as good as a new one
    bool stop() const;                                      // true: it ran, and has ended

private:
    bool start(const std::function<bool(const ProcessEntry&)>& hasToGo) const;

    const QString m_executable;
};
