#pragma once

#include "Core/LuaAPI/LuaAPIModule.h"

/// The whole plugin API as data.
class LuaAPIRegistry {
public:
    /// Every module, in the order in which they are installed.
    static const QList<LuaAPIModule>& modules();
    /// Which version brought which function: "app.file.read" → "1.0.0".
    static const QMap<QString, QString>& functionIndex();
    /// The version of the API; it rises with the functions.
    static const QString& engineVersion();
};
