#pragma once
// A signal between processes of one user, found by its name.
//
// set() wakes one waiter, in whichever process; without a waiter the event stays set until somebody waits.
// The event lives as long as any process has it open: a signal never outlasts its sender and all listeners.
// Every member may be called from any thread, except that the destructor needs the waits to have ended:
// call interrupt() and join them first.
#include <QString>
#include <atomic>

#include "platform/sharedfile.h"

class NamedEvent {
public:
    enum class Wait { Signalled, TimedOut, Interrupted, Broken };

    // Any name will do, also with separators. Opens the event that another process made first.
    explicit NamedEvent(const QString& name);
    ~NamedEvent();
    Q_DISABLE_COPY(NamedEvent)

    bool isValid() const { return state != nullptr; }  // false: every wait is Broken
    bool set();
    Wait wait(int timeoutMs = -1);  // -1: until something happens
    void interrupt();               // ends all waits of this object, those to come too

private:
    std::atomic<quint32>* state = nullptr;  // shared memory; bit 0: set, the others count changes
    std::atomic<bool> interrupted{false};
    const SharedFile file;
};
