#pragma once

#include "Core/Plugins/TemporaryItem.h"
#include "Platform/Base/Files/AnsweringDisk.h"
#include "Platform/Base/Files/Archive.h"

/// A plugin that is to be installed: a folder that somebody has chosen, or the contents of an
/// archive. What was unpacked or copied for it is deleted in the end.
class PluginPackage {
public:
    explicit PluginPackage(const QString& path);
    PluginPackage(const PluginPackage&) = delete;
    PluginPackage& operator=(const PluginPackage&) = delete;

    /// Carries out work that begins with the package there, which may lie on a share.
    template <class Work> static auto whileInReach(const QString& path, Work work)
    {
        return whileDiskAnswers(
            FileError::Access::Reading, path, std::move(work), longestStandstill);
    }

    /// By its name alone.
    static bool isArchive(const QString& path);

    /// Far more than real plugins need. A test can lower it.
    inline static ArchiveLimits limits { .bytes = 1'000'000'000, .entries = 100'000 };
    inline static std::chrono::milliseconds longestStandstill { 20'000 };

    const QString& folder() const { return m_folder; }
    /// Makes the folder one that can be moved to the target: a chosen one is copied, unless it is
    /// the target itself.
    void prepareFor(const QString& target);

private:
    void unzipPlugin(const QString& archive);

    const TemporaryItem m_own;
    QString m_folder;
};
