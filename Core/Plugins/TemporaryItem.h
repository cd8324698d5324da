#pragma once

#include "Core/Data/AppPaths.h"
#include "Core/Plugins/PluginFolder.h"
#include "Platform/Base/Files/Files.h"

#include <QFileInfo>

/// The place of a file or folder that goes with this object, with all it holds.
struct TemporaryItem {
    explicit TemporaryItem(QString path)
        : path(std::move(path))
    {
    }
    ~TemporaryItem() { PluginFolder::discard(path); }
    TemporaryItem(const TemporaryItem&) = delete;
    TemporaryItem& operator=(const TemporaryItem&) = delete;

    /// Carries out the work that makes it. People know nothing of its name, so a failure to make it
    /// names the folder that they know.
    template <class Work>
    void make(Work work, const QString& knownFolder = AppPaths::container()) const
    {
        try {
            work(path);
        } catch (const FileError& error) {
            if (error.path != path && error.path != QFileInfo(path).path())
                throw;
            throw FileError(FileError::Code(error.code()), error.systemError, knownFolder);
        }
    }

    const QString path;
};
