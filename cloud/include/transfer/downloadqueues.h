#pragma once
// What the admission of downloads (downloadadmission.h) needs to know from the task queues. It is a port, because the
// queues are in a later room. Any thread may call the functions.
#include "base/async/bell.h"
#include "core/port.h"

class CLOUD_API DownloadQueues : public cloudcore::Port<DownloadQueues> {
public:
    virtual ~DownloadQueues() = default;

    virtual unsigned globalLimit() const { return 5; }  // how many large downloads may run at a time, 1 to 5
    virtual cloudcore::Bell& bell() { return m_bell; }  // rings when waiting downloads should check again

private:
    cloudcore::Bell m_bell;
};
