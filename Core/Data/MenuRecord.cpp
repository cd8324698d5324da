/*
 * Stamps new records with the time, and turns pattern lists into the JSON text of their columns
 * and back.
 */
#include "Core/Data/MenuRecord.h"

#include "Platform/Base/Values/Json.h"

#include <QDateTime>

// Members are set in the order the class declares them, so createdAt is ready when updatedAt
// copies it.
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
    if (!patterns)
        return std::nullopt;
    try {
        return Json::parse(*patterns).textList();
    } catch (const std::exception&) {
        return std::nullopt;
    }
}

std::optional<QString> storedPatterns(const std::optional<QStringList>& list)
{
    return list ? std::optional(Json::text(*list)) : std::nullopt;
}

// Dividing by a double keeps the milliseconds: 1500 gives 1.5.
double currentTime() { return QDateTime::currentMSecsSinceEpoch() / 1000.0; }
