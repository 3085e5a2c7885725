#pragma once
// What the admission of downloads asks of the task queues, which stand in a later room. Any thread may ask.
#include "base/async/bell.h"
#include "core/port.h"

class CLOUD_API DownloadQueues : public Port<DownloadQueues> {
public:
    virtual ~DownloadQueues() = default;

    virtual unsigned globalLimit() const { return 5; }  // large downloads at a time, 1 to 5
    virtual Bell& bell() { return m_bell; }             // rung when somebody who waits should look again

private:
    Bell m_bell;
};
