#pragma once
// What the service refuses, and the code that each generation of the interface has for it.
#include <QString>

namespace cloudservice {

enum class Problem {
    BadRequest,  // something is missing or contradicts itself
    WrongLogin,
    AccountLocked,
    TokenInvalid,
    SafeBoxClosed,
    WrongSafeBoxPassword,
    NoMember,  // of the family or group
    NoRight,   // to do this there
    NotFound,
    BadName,
    NameTaken,
    NoRoom,
    Incomplete,  // an upload lacks parts
    WrongHash,   // what arrived isn't what was announced
    Other,       // told by its code
};

struct Refusal {
    Problem problem;
    QString message;
    QString code = {};  // with Other
};

template <class Text>
void refuseIf(bool isBadRequest, const Text& why) {
    if (isBadRequest) throw Refusal{Problem::BadRequest, why};
}

QString jsonCode(const Refusal& refusal);
QString xmlCode(const Refusal& refusal);

}  // namespace cloudservice
