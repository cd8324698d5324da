#pragma once

#include <optional>
#include <QString>
#include <QVariant>

/// What a script has returned, as text: numbers as JavaScript writes them, true and false as 1 and
/// 0, lists and tables as JSON. Nothing for null and undefined.
std::optional<QString> scriptResultText(const QVariant& result);
