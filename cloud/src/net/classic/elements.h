#pragma once
// Reads the child elements of an XML element into variables, by their names.
#include <QDomElement>
#include <QMap>
#include <QString>
#include <functional>

namespace classic {

using Setter = std::function<void(const QString& text)>;
using Fields = QMap<QString, Setter>;

// For each child element that `fields` names, calls its setter with the element's text.
inline void readChildren(const QDomElement& parent, const Fields& fields) {
    for (QDomElement child = parent.firstChildElement(); !child.isNull(); child = child.nextSiblingElement()) {
        const auto field = fields.constFind(child.tagName());
        if (field != fields.constEnd()) (*field)(child.text());
    }
}

template <class T>
Setter numberInto(T& target, qint64 whenWrong) {
    return [&target, whenWrong](const QString& text) {
        bool isNumber = false;
        const qint64 value = text.toLongLong(&isNumber);
        target = static_cast<T>(isNumber ? value : whenWrong);
    };
}

inline Setter textInto(QString& target) {
    return [&target](const QString& text) { target = text; };
}

}  // namespace classic
