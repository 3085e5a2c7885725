#include "host/failure.h"

#include "net/resultcodes.h"
#include "transfer/transferresult.h"

Failure Failure::of(qint64 code, const QString& about, ErrOpType way) {
    // No connection, a broken one, no answer: of the HTTP client and of the transfers' sockets.
    const bool isUnreachable = result::isUnreachable(code) || code == transport::AnswerCut ||
                               code == transport::CertificateRefused || code == TransferResult::TlsFailure;
    if (code == TransferResult::StopRequested) return {Interrupted, "Stopped. The same command goes on from here."};
    const bool saysNothing = way == ErrOpNone && (code == net::Failed || code == net::Unusable);
    const QString message =
        about + ": " + (saysNothing ? "The service gave no usable answer." : CloudErrorDescription(code, way, 0));
    if (isUnreachable) return {ServiceUnreachable, message};
    const bool needsLogin = result::isOfLogin(code);
    return {needsLogin ? LoginRefused : General, message};
}

void require(qint64 result, const QString& about) {
    if (result != net::Success) throw Failure::of(result, about);
}
