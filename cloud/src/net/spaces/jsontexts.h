#pragma once
// Texts of a JSON object into a record, by a table of names and setters. A missing one becomes empty.
#include <QJsonObject>
#include <initializer_list>

template <class Record>
struct TextField {
    const char* name;
    void (Record::*set)(const QString& text);
};

template <class Record>
void takeTexts(const QJsonObject& from, Record& record, std::initializer_list<TextField<Record>> fields) {
    for (const TextField<Record>& field : fields) (record.*field.set)(from[QLatin1String(field.name)].toString());
}
