#include "schedule/workerloop.h"

#include "platform/thread.h"

WorkerLoop::WorkerLoop(QObject* parent) : QObject(parent) {
    setAutoDelete(false);  // others hold pointers to a loop; its owner deletes it when they are gone
}

void WorkerLoop::setStopRequested(bool stop) {
    m_stopRequested = stop;
    duty().bell.ring();
}

void WorkerLoop::run() {
    m_threadId = currentThreadId();
    const Duty work = duty();
    for (;;) {
        work.bell.await([&] { return isStopRequested() || work.mayBegin(); });
        if (isStopRequested()) return;
        work.pass();
        if (work.pause.count() > 0) work.bell.await([&] { return isStopRequested() || work.mustHurry(); }, work.pause);
    }
}
