/*
 * Turns a refusal into the result code for a JSON or XML answer. Both functions read one table,
 * except for Problem::Other, where the refusal's own code goes into either format.
 */
#include "service/refusal.h"

#include <map>

namespace cloudservice {

struct Codes {
    const char* json;
    const char* xml;
};

// Each Problem except Other needs a row, because at() throws std::out_of_range without one. Codes
// may repeat: WrongLogin, AccountLocked and TokenInvalid share an XML code.
static const std::map<Problem, Codes> codes{
    {Problem::BadRequest, {"04000001", "200000001"}},
    {Problem::WrongLogin, {"1010001", "200000413"}},
    {Problem::AccountLocked, {"1010002", "200000413"}},
    {Problem::TokenInvalid, {"05050006", "200000413"}},
    {Problem::SafeBoxClosed, {"04050009", "200000414"}},
    {Problem::NotFound, {"04000010", "9149"}},
    {Problem::BadName, {"04000002", "200000400"}},
    {Problem::NameTaken, {"04000012", "200000409"}},
    {Problem::WrongSafeBoxPassword, {"04050010", "200000416"}},
    {Problem::NoRoom, {"01000001", "208000516"}},
    {Problem::Incomplete, {"04000021", "200000021"}},
    {Problem::NoMember, {"04010403", "200000403"}},
    {Problem::NoRight, {"04010404", "200000404"}},
    {Problem::WrongHash, {"04000022", "200000022"}},
};

QString jsonCode(const Refusal& refusal) {
    return refusal.problem == Problem::Other ? refusal.code : codes.at(refusal.problem).json;
}

QString xmlCode(const Refusal& refusal) {
    return refusal.problem == Problem::Other ? refusal.code : codes.at(refusal.problem).xml;
}

}  // namespace cloudservice
