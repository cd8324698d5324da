#include "Core/Data/MenuRecord.h"

#include <QDateTime>
#include <QJsonArray>
#include <QJsonDocument>

MenuRecord::MenuRecord(QString title, QString actionType, bool builtin, int sortOrder)
    : title(std::move(title))
    , actionType(std::move(actionType))
    , builtin(builtin)
    , sortOrder(sortOrder)
    , createdAt(currentTime())
    , updatedAt(createdAt)
{
}

std::optional<QStringList> storedPatternList(const std::optional<QString>& patterns)
{
    const auto document = QJsonDocument::fromJson(patterns.value_or(QString()).toUtf8());
    QStringList list;
    for (const auto& pattern : document.array()) {
        if (!pattern.isString())
            return std::nullopt;
        list.append(pattern.toString());
    }
    return document.isArray() ? std::optional(list) : std::nullopt;
}

std::optional<QString> storedPatterns(const std::optional<QStringList>& list)
{
    if (!list)
        return std::nullopt;
    return QString::fromUtf8(
        QJsonDocument(QJsonArray::fromStringList(*list)).toJson(QJsonDocument::Compact));
}

double currentTime() { return QDateTime::currentMSecsSinceEpoch() / 1000.0; }
