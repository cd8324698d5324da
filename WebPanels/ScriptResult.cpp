/*
 * Turns a script's result into text by its type. Single values are written directly, while lists
 * and tables are first rebuilt as a Value, item by item, and then written as JSON, so numbers
 * follow different rules inside and outside them.
 */
#include "WebPanels/ScriptResult.h"

#include "Platform/Base/Values/Json.h"

#include <cmath>
#include <QLocale>

namespace {

/// Every number of a page is a real; whole ones go without a fraction.
Value numberValue(double number)
{
    // 2 to the power of 53: above it a double no longer holds every whole number.
    constexpr double exactIntegers = 9007199254740992.0;
    // JSON knows neither NaN nor infinity.
    if (!std::isfinite(number))
        return nullptr;
    if (number == std::trunc(number) && std::abs(number) <= exactIntegers)
        return qint64(number);
    return number;
}

Value valueOf(const QVariant& result)
{
    switch (result.typeId()) {
    case QMetaType::Bool: return result.toBool();
    case QMetaType::Int:
    case QMetaType::LongLong:
    case QMetaType::Double: return numberValue(result.toDouble());
    case QMetaType::QString: return result.toString();
    case QMetaType::QVariantList: {
        Value::List list;
        for (const auto& item : result.toList())
            list.append(valueOf(item));
        return list;
    }
    case QMetaType::QVariantMap: {
        Value::Dictionary dictionary;
        const auto map = result.toMap();
        for (auto entry = map.begin(); entry != map.end(); ++entry)
            dictionary.insert(entry.key(), valueOf(entry.value()));
        return dictionary;
    }
    // An item without a usable type becomes null and so keeps its place in the list.
    default: return nullptr;
    }
}

QString numberText(double number)
{
    if (std::isnan(number))
        return "NaN";
    if (std::isinf(number))
        return number < 0 ? "-Infinity" : "Infinity";
    const auto size = std::abs(number);
    // Also catches -0, which JavaScript writes without its sign.
    if (size == 0)
        return "0";
    // JavaScript's own limits for writing without an exponent: 0.000001 stays, 1e21 doesn't.
    if (size >= 1e-6 && size < 1e21)
        return QString::number(number, 'f', QLocale::FloatingPointShortest);
    // Qt pads the exponent to two digits: "1e-07" becomes "1e-7", while "1e-10" and "1e+21" stay.
    return QString::number(number, 'e', QLocale::FloatingPointShortest).replace("e-0", "e-");
}

}

std::optional<QString> scriptResultText(const QVariant& result)
{
    switch (result.typeId()) {
    case QMetaType::Bool: return result.toBool() ? "1" : "0";
    case QMetaType::Int:
    case QMetaType::LongLong:
    case QMetaType::Double: return numberText(result.toDouble());
    case QMetaType::QString: return result.toString();
    case QMetaType::QVariantList:
    case QMetaType::QVariantMap: return Json::text(valueOf(result));
    default: return std::nullopt;
    }
}
