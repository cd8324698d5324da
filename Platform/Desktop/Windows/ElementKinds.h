#pragma once

#include "Platform/Desktop/Windows/WindowElements.h"

#include <optional>
#include <QVariant>

/// What the numbers for the kinds and states of elements mean.
namespace ElementKinds {

/// "AXButton" and so on.
QString roleOf(const WindowElements::Facts& facts);

bool isText(quint32 role);
bool isNumber(quint32 role);
bool isCheckable(quint32 role);
/// A tab that isn't chosen. Some programs keep what lies on it below it.
bool isCoveredTab(const WindowElements::Facts& facts);
/// Without what nobody sees: programs tell of hidden pages, too, and browsers of those of all tabs,
/// unless the whole window is minimised. The entries of closed menus stay.
QList<WindowElements::Facts> withoutHidden(QList<WindowElements::Facts> siblings);

/// With the text or number that the program has answered, if it has any.
Value valueOf(const WindowElements::Facts& facts, const std::optional<QVariant>& answer);

}
