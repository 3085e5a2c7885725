#pragma once
// The results of an HTTP exchange.
//
// The numbers are those of libcurl, and other code relies on them: base/text/errorcodemanagement.cpp lists those that
// mean "the service wasn't reached", and after 6 and 28 the host is told that the network was lost. All are below 100:
// from 100 on, a code of the service may mean that the login has ended. The number 2 is left out, because list requests
// return it for "more pages follow".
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
