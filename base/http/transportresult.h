#pragma once
// The results of an HTTP exchange.
//
// The numbers are those of libcurl. base/text/errorcodemanagement.cpp lists those that mean "the service wasn't
// reached". Callers get these results and other codes in the same variable. So a new result mustn't have a number that
// means something else there, such as 2 ("more pages follow") or 100 ("the login has ended").
namespace transport {
enum Result : int {
    AnswerArrived = 0,
    SchemeRefused = 1,  // neither http nor https
    AddressUnusable = 3,
    NotSupported = 4,
    ProxyNotResolved = 5,
    HostNotResolved = 6,
    NotConnected = 7,  // also if a proxy has refused
    AnswerCut = 18,
    AnswerNotStored = 23,  // the answer was too large, or there was no memory for it
    OutOfMemory = 27,
    TimedOut = 28,
    SecureConnectionFailed = 35,
    Ended = 42,  // the caller has ended the exchange
    AnswerEmpty = 52,
    SendFailed = 55,
    ReceiveFailed = 56,
    CertificateRefused = 60,
    EncodingUnusable = 61,
    ExtraCaFileUnreadable = 77,
};
}  // namespace transport
