#pragma once
// What other threads tell a coordinator: outcomes of slices, and reasons to look at its work again.
//
// Held jointly by the coordinator and its slices. A message is written and the coordinator's event loop woken
// in one step under the mutex, so whoever has read the last message knows that its writer has let go of the
// loop.
#include <QAbstractEventDispatcher>
#include <mutex>
#include <optional>
#include <vector>

#include "transfer/sliceoutcome.h"

class SliceInbox {
public:
    struct Mail {
        std::vector<std::pair<int, SliceOutcome>> outcomes;  // by slice index
        std::optional<int> stop;                             // the code to stop with
        std::optional<int> granted;                          // slices that may run at a time
        bool saved = false;                                  // a checkpoint is written, or has failed

        bool isEmpty() const { return outcomes.empty() && !stop && !granted && !saved; }
    };

    // On the coordinator's thread, whose event loop is woken between these two.
    void open() {
        std::lock_guard lock(mutex);
        loop = QAbstractEventDispatcher::instance();
    }
    void close() {
        std::lock_guard lock(mutex);
        loop = nullptr;
    }

    template <class Change>
    void write(Change change) {
        std::lock_guard lock(mutex);
        change(mail);
        if (loop) loop->wakeUp();
    }

    bool isEmpty() {
        std::lock_guard lock(mutex);
        return mail.isEmpty();
    }
    Mail take() {
        std::lock_guard lock(mutex);
        return std::exchange(mail, {});
    }

private:
    std::mutex mutex;  // guards everything below
    Mail mail;
    QAbstractEventDispatcher* loop = nullptr;
};
