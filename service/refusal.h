#pragma once
// The reasons for which the service refuses requests, and the result codes for them in JSON and XML answers.
#include <QString>

namespace cloudservice {

enum class Problem {
    BadRequest,  // the request lacks something or contradicts itself
    WrongLogin,
    AccountLocked,
    TokenInvalid,
    SafeBoxClosed,
    WrongSafeBoxPassword,
    NoMember,  // the account isn't in the family or group
    NoRight,   // the account may not do this in the family or group
    NotFound,
    BadName,
    NameTaken,
    NoRoom,
    Incomplete,  // an upload lacks parts
    WrongHash,   // the received bytes don't have the announced hash
    Other,       // see Refusal::code
};

struct Refusal {
    Problem problem;
    QString message;
    QString code = {};  // only used with Problem::Other
};

template <class Text>
void refuseIf(bool isBadRequest, const Text& why) {
    if (isBadRequest) throw Refusal{Problem::BadRequest, why};
}

QString jsonCode(const Refusal& refusal);
QString xmlCode(const Refusal& refusal);

}  // namespace cloudservice
