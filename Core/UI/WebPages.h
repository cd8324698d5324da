#pragma once

#include "Platform/Desktop/Windows/WebPanels.h"

#include <map>
#include <QHash>

/// The windows in which plugins show web pages. May be called from any thread; an id without a
/// window throws.
class WebPages {
public:
    static WebPages& shared();

    /// Returns when the window is there, with its id. The owner is a plugin.
    QString open(const WebPanels::Options& options, const QString& owner = {});
    void load(const QString& id, const QString& url);
    void show(const QString& id, const QString& html);
    /// The value of the script as text. Waits for as long as it runs, unless the caller is to end.
    std::optional<QString> evaluate(
        const QString& id, const QString& script, const std::function<bool()>& shallEnd);
    void close(const QString& id);
    /// Passes over those that have closed before.
    void closeAll(const QStringList& ids);
    /// Those of this plugin that are still open when it has gone: callbacks of forms that had
    /// stayed open over an update may have opened them.
    void removeAll(const QString& owner);
    /// For a plugin that can't go on: closes it unless the user has clicked or typed there. Then it
    /// stays until they close it.
    void leaveToUser(const QString& id);
    /// For one that only its plugin closes: its user can, too, from now on.
    void letUserClose(const QString& id);
    /// Waits until the window has closed: "onClose" unless one of these two did it. Never on the
    /// main thread.
    std::optional<QString> waitForEvent(const QString& id);
    bool isAnyOpen(const QString& owner) const;
    /// Is there one in which people have written something, or that only its plugin closes, to read
    /// that first? Without an owner those of all plugins count. On the main thread.
    bool isAnyKeptOpen(const std::optional<QString>& owner = {}) const;

private:
    struct Window;

    WebPages() = default;

    Window& find(const QString& id);
    void end(const QString& id, const std::optional<QString>& event);

    // Used on the main thread only.
    std::map<QString, std::shared_ptr<Window>> m_windows;
    QHash<QString, std::function<void(const std::optional<QString>& event)>> m_eventWaiters;
};
