#include "Core/UI/MainAppService.h"

#include "Core/UI/GlobalHotkeys.h"
#include "Core/UI/NotificationReplies.h"
#include "Core/UI/PanelItems.h"
#include "Core/UI/RemoteForms.h"
#include "Core/UI/RemoteProgress.h"
#include "Core/UI/WebPages.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Dialogs/UserNotificationCenter.h"

MainAppService& MainAppService::shared()
{
    // Never destroyed: plugins may still wait for an answer while the process exits.
    static auto* service = new MainAppService;
    return *service;
}

MainAppService::MainAppService()
{
    // It follows the clicks from here on.
    NotificationReplies::shared();
    Log::info("[MainAppService] Initialized");
}

void MainAppService::requestNotificationPermission()
{
    Log::info("[MainAppService] Notification permission granted: ",
        UserNotificationCenter::shared().isAvailable());
}

void MainAppService::showNotification(const QString& title, const QString& message)
{
    NotificationReplies::shared().show(title, message);
}

void MainAppService::showNotificationWithOptions(const QString& title, const QString& message,
    const std::optional<QString>& subtitle, bool sound)
{
    NotificationReplies::shared().show(title, message, subtitle, sound);
}

void MainAppService::showNotificationWithActions(const QString& title, const QString& message,
    const std::optional<QString>& actionButtonTitle, const std::optional<QString>& otherButtonTitle,
    std::function<void(bool isClicked, const std::optional<QString>& failure)> reply)
{
    NotificationReplies::shared().showWithActions(
        title, message, actionButtonTitle, otherButtonTitle, std::move(reply));
}

QString MainAppService::showFormNonBlocking(
    const QString& title, const Value::List& fields, double width, double maxHeight)
{
    return RemoteForms::shared().show(title, fields, width, maxHeight);
}

FormEvent MainAppService::waitForFormEvent(const QString& formId)
{
    return RemoteForms::shared().waitForEvent(formId);
}

void MainAppService::updateRemoteFormField(
    const QString& formId, const QString& fieldId, const Value& properties)
{
    RemoteForms::shared().updateField(formId, fieldId, properties);
}

void MainAppService::closeRemoteForm(const QString& formId) { RemoteForms::shared().close(formId); }

bool MainAppService::showRemoteProgress(const QString& progressId, const QString& title,
    const QString& message, bool indeterminate, bool cancellable)
{
    RemoteProgress::shared().show(progressId, title, message, indeterminate, cancellable);
    return true;
}

void MainAppService::updateRemoteProgress(
    const QString& progressId, double value, const std::optional<QString>& message)
{
    RemoteProgress::shared().update(progressId, value, message);
}

void MainAppService::updateRemoteProgressMessage(const QString& progressId, const QString& message)
{
    RemoteProgress::shared().setMessage(progressId, message);
}

void MainAppService::closeRemoteProgress(const QString& progressId)
{
    RemoteProgress::shared().close(progressId);
}

bool MainAppService::isRemoteProgressCancelled(const QString& progressId)
{
    return RemoteProgress::shared().isCancelled(progressId);
}

void MainAppService::setRemoteProgressCancelHandler(
    const QString& progressId, std::function<void(bool isCancelled)> handler)
{
    RemoteProgress::shared().setCancelHandler(progressId, std::move(handler));
}

bool MainAppService::waitForRemoteProgressCancel(const QString& progressId)
{
    return RemoteProgress::shared().waitForCancel(progressId);
}

QString MainAppService::createStatusBarItem(const std::optional<QString>& title,
    const StatusBarIcon& icon, const std::optional<QString>& tooltip, const QString& pluginId)
{
    return PanelItems::shared().create(title, icon, tooltip, pluginId);
}

void MainAppService::deleteStatusBarItem(const QString& itemId)
{
    PanelItems::shared().remove(itemId);
}

void MainAppService::deleteAllStatusBarItems(const QString& pluginId)
{
    PanelItems::shared().removeAll(pluginId);
}

void MainAppService::setStatusBarItemTitle(const QString& itemId, const QString& title)
{
    PanelItems::shared().setTitle(itemId, title);
}

void MainAppService::setStatusBarItemTooltip(const QString& itemId, const QString& tooltip)
{
    PanelItems::shared().setTooltip(itemId, tooltip);
}

void MainAppService::setStatusBarItemIcon(const QString& itemId, const StatusBarIcon& icon)
{
    PanelItems::shared().setIcon(itemId, icon);
}

void MainAppService::setStatusBarMenu(
    const QString& itemId, const Value::List& entries, const QString& pluginId)
{
    PanelItems::shared().setMenu(itemId, entries, pluginId);
}

QString MainAppService::createWebView(const WebPanels::Options& options)
{
    return WebPages::shared().open(options);
}

void MainAppService::loadURL(const QString& webViewId, const QString& url)
{
    WebPages::shared().load(webViewId, url);
}

void MainAppService::loadHTML(const QString& webViewId, const QString& html)
{
    WebPages::shared().show(webViewId, html);
}

std::optional<QString> MainAppService::evaluateJavaScript(
    const QString& webViewId, const QString& script)
{
    return WebPages::shared().evaluate(webViewId, script, [] { return false; });
}

void MainAppService::closeWebView(const QString& id) { WebPages::shared().close(id); }

void MainAppService::closeAllWebViews(const QStringList& ids) { WebPages::shared().closeAll(ids); }

std::optional<QString> MainAppService::waitForWebViewEvent(const QString& id)
{
    return WebPages::shared().waitForEvent(id);
}

QString MainAppService::registerGlobalHotkey(
    const QString& key, const QStringList& modifiers, const QString& pluginId)
{
    return GlobalHotkeys::shared().add(key, modifiers, pluginId);
}

bool MainAppService::unregisterGlobalHotkey(const QString& hotkeyId)
{
    return GlobalHotkeys::shared().remove(hotkeyId);
}

bool MainAppService::setGlobalHotkeyEnabled(const QString& hotkeyId, bool enabled)
{
    return GlobalHotkeys::shared().setEnabled(hotkeyId, enabled);
}

void MainAppService::unregisterAllGlobalHotkeys(const QString& pluginId)
{
    GlobalHotkeys::shared().removeAll(pluginId);
}
