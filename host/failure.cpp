#include "host/failure.h"

#include <QLocale>

#include "account/accountmanager.h"
#include "base/limits.h"
#include "net/resultcodes.h"
#include "transfer/transferresult.h"

static bool saysNothing(qint64 code) { return code == net::Failed || code == net::Unusable; }

// There was no connection, or it wasn't secure, or it broke, or no answer came. The HTTP client and the sockets of
// transfers have different codes for that.
static bool isUnreachable(qint64 code) {
    if (code == result::NoFreeFile) return false;  // this process has too many files open
    return result::isUnreachable(code) || code == transport::AnswerCut || code == transport::CertificateRefused ||
           code == TransferResult::TlsFailure;
}

bool Failure::isUnanswered(qint64 code) { return isUnreachable(code) || saysNothing(code); }

Failure Failure::of(qint64 code, const QString& about, ErrOpType way) {
    if (code == TransferResult::StopRequested) return {Interrupted, "Interrupted. The same command goes on from here."};
    const QString message = about + ": " +
                            (way == ErrOpNone && saysNothing(code) ? "The service gave no usable answer."
                                                                   : CloudErrorDescription(code, way, 0));
    if (isUnreachable(code)) return {ServiceUnreachable, message};
    if (code == result::TooManyFiles || code == result::TooManyTasks) {
        const int most = limits::mostUploads(AccountManager::instance()->getUserVipLevel());
        const QString limit = "At most " + QLocale(QLocale::English).toString(most) + " can be on their way at a time.";
        return {General, message, {limit + " Upload a part, and the next one when it has arrived."}};
    }
    const bool needsLogin = result::isOfLogin(code);
    return {needsLogin ? LoginRefused : General, message};
}

Failure Failure::unsure(qint64 result, const QString& about) {
    Failure failure = of(result, about);
    failure.help << "The service may do it all the same: look there before you say it again.";
    return failure;
}

void require(qint64 result, const QString& about) {
    if (result != net::Success) throw Failure::of(result, about);
}

void requireChange(qint64 result, const QString& about) {
    if (Failure::isUnanswered(result)) throw Failure::unsure(result, about);
    require(result, about);
}
