#pragma once
// The results of an HTTP exchange.
//
// The numbers are those of libcurl, and other code tests them: 4, 5, 6, 7 and 28 may be tried again, and the host shows
// 6 and 28 as a lost network. All are below 100, where the service has no code that ends a login. libcurl's 2 never
// occurs, because list requests use it for "more pages follow".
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
