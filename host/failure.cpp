#include "host/failure.h"

#include <QSet>

#include "net/resultcodes.h"
#include "transfer/transferresult.h"

Failure Failure::of(qint64 result, const QString& about, ErrOpType way) {
    // No connection, a broken one, no answer: of the HTTP client and of the transfers' sockets.
    static const QSet<qint64> unreachable{4, 5, 6, 7, 13, 18, 28, 35, 52, 55, 56, 60};
    if (result == TransferResult::StopRequested) return {Interrupted, "Stopped. The same command goes on from here."};
    const bool saysNothing = way == ErrOpNone && (result == net::Failed || result == net::Unusable);
    const QString message =
        about + ": " + (saysNothing ? "The service gave no usable answer." : CloudErrorDescription(result, way, 0));
    if (unreachable.contains(result)) return {ServiceUnreachable, message};
    const bool needsLogin = result == net::NoToken || net::isInvalidLoginCode(result);
    return {needsLogin ? LoginRefused : General, message};
}

void require(qint64 result, const QString& about) {
    if (result != net::Success) throw Failure::of(result, about);
}
