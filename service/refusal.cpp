#include "service/refusal.h"

namespace cloudservice {

QString jsonCode(const Refusal& refusal) {
    switch (refusal.problem) {
        case Problem::BadRequest:
            return "04000001";
        case Problem::WrongLogin:
            return "1010001";
        case Problem::AccountLocked:
            return "1010002";
        case Problem::TokenInvalid:
            return "05050006";
        case Problem::NotFound:
            return "04000010";
        case Problem::BadName:
            return "04000002";
        case Problem::NameTaken:
            return "04000012";
        case Problem::NoRoom:
            return "01000001";
        case Problem::Incomplete:
            return "04000021";
        case Problem::WrongHash:
            return "04000022";
        case Problem::Other:
            break;
    }
    return refusal.code;
}

QString xmlCode(const Refusal& refusal) {
    switch (refusal.problem) {
        case Problem::BadRequest:
            return "200000001";
        case Problem::WrongLogin:
        case Problem::AccountLocked:
        case Problem::TokenInvalid:
            return "200000413";
        case Problem::NotFound:
            return "9149";
        case Problem::BadName:
            return "200000400";
        case Problem::NameTaken:
            return "200000409";
        case Problem::NoRoom:
            return "208000516";
        case Problem::Incomplete:
            return "200000021";
        case Problem::WrongHash:
            return "200000022";
        case Problem::Other:
            break;
    }
    return refusal.code;
}

}  // namespace cloudservice
