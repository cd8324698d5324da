#pragma once

#include "Platform/Base/Values/KeyCodes.h"

#include <QStringList>

/// Keys as plugins write them, in any case: "a", "PageUp", "cmd".
namespace KeyNames {

/// The key that other systems call "fn". X doesn't know it.
constexpr quint64 functionModifier = 0x800000;

std::optional<KeyCodes::Code> key(const QString& name);
/// A mask of KeyCodes::Modifier and the one above. Throws for an unknown name: the key alone would
/// be another one.
quint64 modifiers(const QStringList& names);

}
