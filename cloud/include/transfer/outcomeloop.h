#pragma once
// An event loop that runs until a transfer (a SocketExchange) has ended. The transfer may also end before wait() is
// called.
#include <QEventLoop>

#include "transfer/socketexchange.h"

class OutcomeLoop : public QEventLoop {
public:
    explicit OutcomeLoop(const SocketExchange& exchange) {
        connect(&exchange, &SocketExchange::finished, this, [this] { end(TransferResult::Success); });
        connect(&exchange, &SocketExchange::errorOccurred, this, &OutcomeLoop::end);
    }
    void end(int result) {
        m_result = result;
        m_hasEnded = true;
        quit();
    }
    bool hasEnded() const { return m_hasEnded; }
    int wait() {  // returns a TransferResult::Code
        if (!m_hasEnded) exec();
        return m_result;
    }

private:
    int m_result = TransferResult::Success;
    bool m_hasEnded = false;
};
