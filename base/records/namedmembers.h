#pragma once
// Reads and writes members of a record that have the same names in JSON:
//
//     const LinkReply reply = ask("getConfig", MEMBERS_OF(request, account, type));
//     READ_MEMBERS(reply.object(), result, status, path);  // what is missing, or of another type, becomes 0 or empty
//     ADD_MEMBERS(body, request, sortDirection, contentType);
#include <QAtomicInt>
#include <QJsonObject>
#include <boost/preprocessor/seq/for_each.hpp>
#include <boost/preprocessor/stringize.hpp>
#include <boost/preprocessor/variadic/to_seq.hpp>

namespace namedmembers {
inline void read(const QJsonValue& value, QString& member) { member = value.toString(); }
inline void read(const QJsonValue& value, int& member) { member = value.toInt(); }
inline void read(const QJsonValue& value, QAtomicInt& member) { member = value.toInt(); }
inline void read(const QJsonValue& value, bool& member) { member = value.toBool(); }
inline void read(const QJsonValue& value, qint64& member) {  // drops decimal places
    constexpr double TooLarge = 9.2e18;
    const double number = value.toDouble();
    member = qAbs(number) < TooLarge ? qint64(number) : 0;
}
}  // namespace namedmembers

#define NAMED_MEMBER_READ(r, record, name) \
    namedmembers::read(membersFrom[QLatin1String(BOOST_PP_STRINGIZE(name))], (record).name);
#define READ_MEMBERS(object, record, ...)                                                       \
    do {                                                                                        \
        const QJsonObject& membersFrom = object;                                                \
        BOOST_PP_SEQ_FOR_EACH(NAMED_MEMBER_READ, record, BOOST_PP_VARIADIC_TO_SEQ(__VA_ARGS__)) \
    } while (false)

#define NAMED_MEMBER_ADD(r, record, name) membersTo[QLatin1String(BOOST_PP_STRINGIZE(name))] = (record).name;
#define ADD_MEMBERS(object, record, ...)                                                       \
    do {                                                                                       \
        QJsonObject& membersTo = object;                                                       \
        BOOST_PP_SEQ_FOR_EACH(NAMED_MEMBER_ADD, record, BOOST_PP_VARIADIC_TO_SEQ(__VA_ARGS__)) \
    } while (false)

#define MEMBERS_OF(record, ...)                    \
    [&] {                                          \
        QJsonObject members;                       \
        ADD_MEMBERS(members, record, __VA_ARGS__); \
        return members;                            \
    }()
