#include "disk/appcalldocpreview.h"

#include <QTimerEvent>

#include "account/accountmanager.h"
#include "base/async/processend.h"
#include "base/async/threadretries.h"
#include "disk/clouddiskmanager.h"

template class Singleton<AppCallDocPreview>;

AppCallDocPreview::AppCallDocPreview() : m_thread(std::make_shared<QThread>()) {
    m_thread->setObjectName("presence");
    moveToThread(m_thread.get());
    connect(this, &AppCallDocPreview::sigLogin, this, [this](const QString& account) {
        constexpr int Interval = 40000;
        report(account, true);
        m_timer = startTimer(Interval, Qt::CoarseTimer);
    });
    connect(this, &AppCallDocPreview::sigLogoff, this, [this](const QString& account) { report(account, false); });
    // Only the thread m_thread can stop the timer. So it does this itself, right before it ends.
    connect(
        m_thread.get(), &QThread::finished, this, [this] { stopTimer(); }, Qt::DirectConnection);
    startThread(*m_thread);

    ProcessEnd::atEnd(ProcessEnd::StopWork, [thread = m_thread] { thread->quit(); });
    ProcessEnd::atEnd(ProcessEnd::AwaitWork, [thread = m_thread] {
        if (!thread->wait(QDeadlineTimer(ProcessEnd::timeLeft())))
            ProcessEnd::leaveRunning([thread] { return thread->isFinished(); });
    });
}

AppCallDocPreview::~AppCallDocPreview() {
    m_thread->quit();
    m_thread->wait();
}

void AppCallDocPreview::stopTimer() {
    if (m_timer != 0) killTimer(m_timer);
    m_timer = 0;
}

void AppCallDocPreview::report(const QString& account, bool online) {
    stopTimer();
    CloudDiskManager::instance()->docPreviewLoginReport(account, online);
}

void AppCallDocPreview::timerEvent(QTimerEvent* event) {
    if (event->timerId() != m_timer) return QObject::timerEvent(event);
    const QString account = AccountManager::instance()->getCurrentAccount();
    if (!account.isEmpty()) CloudDiskManager::instance()->docPreviewLoginReport(account, true);
}
