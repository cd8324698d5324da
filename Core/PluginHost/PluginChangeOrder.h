#pragma once

#include <condition_variable>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <QString>

/// Puts changes to plugins in order. Those to one plugin follow each other as they arrived, those
/// to different plugins don't wait for each other. A change to all starts when the earlier ones
/// have ended, and later ones follow it.
class PluginChangeOrder {
public:
    /// Waits for the changes that are under way.
    ~PluginChangeOrder();

    /// Without an id the change is one to all plugins. Runs in the background.
    void post(const std::optional<QString>& pluginId, std::function<void()> change);
    /// Waits for its turn and runs here; at once when called from inside a change.
    void runForAll(const std::function<void()>& change);

private:
    struct Entry {
        std::optional<QString> pluginId;
        std::function<void()> change;
        bool isRunning = false;
    };
    using Entries = std::list<std::shared_ptr<Entry>>;

    // With the lock held.
    void startWhatCan();
    bool isBlocked(Entries::const_iterator entry) const;

    std::mutex m_mutex;
    std::condition_variable m_ended;
    Entries m_entries;
};
