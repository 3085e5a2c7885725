#include "schedule/workerloop.h"

#include "cache/taskcodes.h"
#include "platform/thread.h"
#include "schedule/endoftransfers.h"

constexpr std::chrono::milliseconds PauseAfterThrow{1000};  // if memory ran out, some may be free again after this time

WorkerLoop::WorkerLoop(QObject* parent) : QObject(parent) {
    setAutoDelete(false);  // the owner deletes the loop, because other threads may still use it
}

void WorkerLoop::setStopRequested(bool stop) {
    m_stopRequested = stop;
    duty().bell.ring();
}

WorkerLoop::Duty WorkerLoop::keepOpen(Turns& line, Bell& bell, std::function<bool()> may) {
    const auto pass = [this, &line, &bell, may] {
        line.open();
        bell.await([&] { return isStopRequested() || !may(); });
        line.close();
    };
    return {pass, bell, may};
}

void WorkerLoop::run() {
    m_threadId = currentThreadId();
    const Duty work = duty();
    const Patience patience = untilTransfersEnd();
    for (;;) {
        work.bell.await([&] { return isStopRequested() || work.mayBegin(); });
        if (isStopRequested()) return;
        m_isAtWork = true;
        const bool isWell = task::codeOf([&] { return work.pass(), task::Ok; }) == task::Ok;
        m_isAtWork = false;
        const std::chrono::milliseconds pause = isWell ? work.pause : PauseAfterThrow;
        if (pause.count() > 0) work.bell.await([this] { return isStopRequested(); }, pause);
    }
}
