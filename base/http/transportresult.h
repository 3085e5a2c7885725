#pragma once
// What an HTTP exchange of this library can end with, beside 0 for "an answer arrived".
//
// The numbers are libcurl's own: the transfer layer and the host test for them (4, 5, 6, 7 and 28 may be
// tried again, 6 and 28 are shown as a lost network). All lie below 100, where the service has no code of its
// own that ends a login. libcurl's 2 is never given, because list requests use it for "more pages follow".
namespace transport {
enum Result : int {
    AnswerArrived = 0,
    SchemeRefused = 1,  // neither http nor https
    AddressUnusable = 3,
    NotSupported = 4,
    ProxyNotResolved = 5,
    HostNotResolved = 6,
    NotConnected = 7,  // also a proxy that refused
    AnswerCut = 18,
    AnswerNotStored = 23,  // the device or the memory didn't take it
    OutOfMemory = 27,
    TimedOut = 28,
    SecureConnectionFailed = 35,
    Ended = 42,  // by whoever had asked
    AnswerEmpty = 52,
    SendFailed = 55,
    ReceiveFailed = 56,
    CertificateRefused = 60,
    EncodingUnusable = 61,
    ExtraCaFileUnreadable = 77,
};
}  // namespace transport
