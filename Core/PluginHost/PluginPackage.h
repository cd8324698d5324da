#pragma once

#include "Core/Plugins/TemporaryItem.h"
#include "Platform/Base/Files/Archive.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/LeavableWork.h"

#include <cerrno>

/// A plugin that is to be installed: a folder that somebody has chosen, or the contents of an
/// archive. What was unpacked or copied for it is deleted in the end.
class PluginPackage {
public:
    explicit PluginPackage(const QString& path);
    PluginPackage(const PluginPackage&) = delete;
    PluginPackage& operator=(const PluginPackage&) = delete;

    /// Carries out work that begins with the package there. A share may stop answering: then this
    /// throws, and leaves the work behind. The work calls `goOn` when it has no more need of it.
    template <class Work> static auto whileInReach(const QString& path, Work work)
    {
        const auto unreachable = FileError::fromSystem(FileError::Access::Reading, ETIMEDOUT, path);
        const auto leavable = std::make_shared<LeavableWork>();
        const auto outcome = leavable->outcome(longestStandstill, [=] {
            return work([=] {
                if (!leavable->stay())
                    throw unreachable;
            });
        });
        if (!outcome)
            throw unreachable;
        return outcome->value();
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
