#pragma once

#include "Platform/Base/Values/Value.h"
#include "Platform/Desktop/Windows/WebPanels.h"

#include <functional>
#include <optional>

struct FormEvent;
struct StatusBarIcon;

/// Shows windows and notifications for code on other threads, mostly that of plugins. May be called
/// from any thread. Whoever waits for the user here waits without a time limit and blocks nobody
/// else.
///
/// An area that keeps something has a class of its own, named below, which the rest of the program
/// calls directly.
class MainAppService {
public:
    static MainAppService& shared();

    // Notifications: NotificationReplies.h

    /// Only writes to the log whether the desktop shows notifications.
    void requestNotificationPermission();
    void showNotification(const QString& title, const QString& message);
    void showNotificationWithOptions(const QString& title, const QString& message,
        const std::optional<QString>& subtitle, bool sound);
    void showNotificationWithActions(const QString& title, const QString& message,
        const std::optional<QString>& actionButtonTitle,
        const std::optional<QString>& otherButtonTitle,
        std::function<void(bool isClicked, const std::optional<QString>& failure)> reply);

    // Questions: MainAppService+Dialog.cpp

    /// Answers the position of the button, counted from 1; 0 when the program has closed a window
    /// of whose buttons none means that. The style is "warning", "critical" or anything else for an
    /// ordinary message.
    int showAlert(const QString& title, const QString& message, const QStringList& buttons,
        const QString& style, const std::optional<QString>& detail);
    /// Answers the positions of the chosen items, counted from 0; nothing without a choice.
    std::optional<QList<int>> showChooserDialog(const QString& title, const QString& message,
        const QStringList& items, bool multiSelect, qint64 defaultIndex);
    /// Answers nothing when cancelled.
    std::optional<QString> showInputDialog(
        const QString& title, const QString& message, const QString& defaultValue, bool secure);

    // Files: also MainAppService+Dialog.cpp. Nothing is answered when cancelled.

    std::optional<QStringList> showOpenPanel(const std::optional<QString>& title,
        const std::optional<QString>& message, const std::optional<QString>& directory,
        const QStringList& allowedTypes, bool allowsMultiple);
    std::optional<QString> showSavePanel(const std::optional<QString>& title,
        const std::optional<QString>& message, const std::optional<QString>& directory,
        const std::optional<QString>& nameFieldLabel, const std::optional<QString>& nameFieldValue,
        const QStringList& allowedTypes);
    std::optional<QStringList> showFolderPanel(const std::optional<QString>& title,
        const std::optional<QString>& message, const std::optional<QString>& directory,
        bool allowsMultiple);

    // Forms: RemoteForms.h

    QString showFormNonBlocking(
        const QString& title, const Value::List& fields, double width, double maxHeight);
    FormEvent waitForFormEvent(const QString& formId);
    void updateRemoteFormField(
        const QString& formId, const QString& fieldId, const Value& properties);
    void closeRemoteForm(const QString& formId);

    // Progress panels: RemoteProgress.h

    bool showRemoteProgress(const QString& progressId, const QString& title, const QString& message,
        bool indeterminate, bool cancellable);
    void updateRemoteProgress(
        const QString& progressId, double value, const std::optional<QString>& message = {});
    void updateRemoteProgressMessage(const QString& progressId, const QString& message);
    void closeRemoteProgress(const QString& progressId);
    bool isRemoteProgressCancelled(const QString& progressId);
    void setRemoteProgressCancelHandler(
        const QString& progressId, std::function<void(bool isCancelled)> handler);
    bool waitForRemoteProgressCancel(const QString& progressId);

    // Lists to search: MainAppService+Chooser.cpp

    /// Items have a `text`, and perhaps a `subText` and an `icon`. Answers the positions of the
    /// chosen ones, counted from 0; nothing without a choice. Never on the main thread.
    std::optional<QList<int>> showChooser(const QString& title, const QString& placeholder,
        const Value::List& items, bool multiSelect, double width);

    // Items in the panel: PanelItems.h

    QString createStatusBarItem(const std::optional<QString>& title, const StatusBarIcon& icon,
        const std::optional<QString>& tooltip, const QString& pluginId);
    void deleteStatusBarItem(const QString& itemId);
    void deleteAllStatusBarItems(const QString& pluginId);
    void setStatusBarItemTitle(const QString& itemId, const QString& title);
    void setStatusBarItemTooltip(const QString& itemId, const QString& tooltip);
    void setStatusBarItemIcon(const QString& itemId, const StatusBarIcon& icon);
    void setStatusBarMenu(
        const QString& itemId, const Value::List& entries, const QString& pluginId);

    // Windows with web pages: WebPages.h

    QString createWebView(const WebPanels::Options& options);
    void loadURL(const QString& webViewId, const QString& url);
    void loadHTML(const QString& webViewId, const QString& html);
    std::optional<QString> evaluateJavaScript(const QString& webViewId, const QString& script);
    void closeWebView(const QString& id);
    void closeAllWebViews(const QStringList& ids);
    std::optional<QString> waitForWebViewEvent(const QString& id);

    // The application's icon in docks: MainAppService+Dock.cpp

    void setDockBadge(const QString& text);
    std::optional<QString> getDockBadge();
    /// "critical" lasts until the application is activated, any other type a second. Answers the
    /// number of the request.
    qint64 bounceDock(const QString& type);
    void cancelDockBounce(qint64 requestId);

    // Shortcuts that work in every program: GlobalHotkeys.h

    QString registerGlobalHotkey(
        const QString& key, const QStringList& modifiers, const QString& pluginId);
    bool unregisterGlobalHotkey(const QString& hotkeyId);
    bool setGlobalHotkeyEnabled(const QString& hotkeyId, bool enabled);
    void unregisterAllGlobalHotkeys(const QString& pluginId);

    // Input as if the user made it: MainAppService+InputSimulation.cpp. Points are in the server's
    // pixels. Returns when all has been sent.

    void simulateKeyboardType(const QString& text);
    void simulateKeyPress(const QString& key, const QStringList& modifiers);
    void simulateMouseClick(
        double x, double y, const QString& button, int clicks, const QStringList& modifiers);
    void simulateMouseMove(double x, double y);
    void simulateMouseDrag(
        double fromX, double fromY, double toX, double toY, const QString& button, double duration);
    void simulateMouseScroll(int deltaX, int deltaY);

private:
    MainAppService();
};
