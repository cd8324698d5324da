#pragma once

#include "Core/Plugins/PluginFolder.h"

#include <QString>

/// The place of a file or folder that goes with this object, with all it holds.
struct TemporaryItem {
    explicit TemporaryItem(QString path)
        : path(std::move(path))
    {
    }
    ~TemporaryItem() { PluginFolder::discard(path); }
    TemporaryItem(const TemporaryItem&) = delete;
    TemporaryItem& operator=(const TemporaryItem&) = delete;

    const QString path;
};
