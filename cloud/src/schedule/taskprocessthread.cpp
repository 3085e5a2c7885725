#include "schedule/taskprocessthread.h"

TaskProcessThread::TaskProcessThread(int threadType, QObject* parent) : QObject(parent), m_threadType(threadType) {}
TaskProcessThread::~TaskProcessThread() = default;

void TaskProcessThread::setPaused(bool) {}
void TaskProcessThread::setStopRequested(bool) {}
bool TaskProcessThread::isStopRequested() const { return false; }
unsigned long TaskProcessThread::threadId() const { return {}; }
QString TaskProcessThread::currentTaskKey() const { return {}; }
void TaskProcessThread::run() {}
void TaskProcessThread::setCurrentTaskKey(const QString&) {}
bool TaskProcessThread::rest(int, bool) { return false; }
