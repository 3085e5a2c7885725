#pragma once
// Reports to the service every 40 seconds that the account is online, from login to logoff.
//
// Any thread may emit the signals. The object sends the reports on its own thread, so that nobody waits.
#include <QObject>
#include <QThread>
#include <memory>

#include "base/api.h"
#include "core/singleton.h"

class CLOUD_API AppCallDocPreview : public QObject, public Singleton<AppCallDocPreview> {
    Q_OBJECT
    friend class Singleton<AppCallDocPreview>;

Q_SIGNALS:
    void sigLogin(const QString& account);
    void sigLogoff(const QString& account);

protected:
    AppCallDocPreview();
    ~AppCallDocPreview() override;
    void timerEvent(QTimerEvent* event) override;

private:
    void report(const QString& account, bool online);
    void stopTimer();

    const std::shared_ptr<QThread> m_thread;
    int m_timer = 0;  // 0: no timer runs. Only m_thread uses this member
};
extern template class Singleton<AppCallDocPreview>;
