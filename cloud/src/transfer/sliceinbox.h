#pragma once
// SliceInbox takes messages from other threads to a coordinator, such as the outcomes of slices.
//
// The coordinator and its slices share the inbox. write() holds the mutex until it has woken the coordinator's event
// loop. So once the coordinator has read the last message, no other thread uses the loop, and it can be destroyed.
#include <QAbstractEventDispatcher>
#include <mutex>
#include <optional>
#include <vector>

#include "transfer/sliceoutcome.h"

class SliceInbox {
public:
    struct Mail {
        std::vector<std::pair<int, SliceOutcome>> outcomes;  // with the index of each slice
        std::optional<int> stop;                             // the code that another thread has given to stop()
        std::optional<int> granted;                          // how many slices may run at a time
        bool saved = false;                                  // True: a checkpoint has been stored, or has failed

        bool isEmpty() const { return outcomes.empty() && !stop && !granted && !saved; }
    };

    // The coordinator calls open() and close() on its own thread. In between, each message wakes the event loop there.
    void open() {
        std::lock_guard lock(m_mutex);
        m_loop = QAbstractEventDispatcher::instance();
    }
    void close() {
        std::lock_guard lock(m_mutex);
        m_loop = nullptr;
    }

    template <class Change>
    void write(Change change) {
        std::lock_guard lock(m_mutex);
        change(m_mail);
        if (m_loop) m_loop->wakeUp();
    }

    bool isEmpty() {
        std::lock_guard lock(m_mutex);
        return m_mail.isEmpty();
    }
    Mail take() {
        std::lock_guard lock(m_mutex);
        return std::exchange(m_mail, {});
    }

private:
    std::mutex m_mutex;  // guards the members below
    Mail m_mail;
    QAbstractEventDispatcher* m_loop = nullptr;
};
