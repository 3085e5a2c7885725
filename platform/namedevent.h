#pragma once
// A signal between processes of one user, which find it by its name.
//
// set() wakes one waiting thread, in any process. If no thread waits, the event stays set until one calls wait(). The
// event exists as long as a process has it open. When the last one closes it, a signal that nobody has received is
// lost.
//
// Any thread may call the members. But the object must not be destroyed while a thread waits: call interrupt() first
// and wait for those threads to end.
#include <QString>
#include <atomic>

#include "platform/sharedfile.h"

class NamedEvent {
public:
    enum class Wait { Signalled, TimedOut, Interrupted, Broken };

    // The name may have any characters, also slashes. If another process has already created the event, this opens it.
    explicit NamedEvent(const QString& name);
    ~NamedEvent();
    Q_DISABLE_COPY(NamedEvent)

    bool isValid() const { return m_state != nullptr; }  // false: wait() always returns Broken
    bool set();
    Wait wait(int timeoutMs = -1);  // -1: without a time limit
    void interrupt();               // ends all waits of this object, also later ones

private:
    std::atomic<quint32>* m_state = nullptr;  // shared memory; bit 0: the event is set; the other bits count interrupts
    std::atomic<bool> m_interrupted{false};
    const SharedFile m_file;
};
