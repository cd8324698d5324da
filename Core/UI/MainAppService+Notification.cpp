#include "Core/UI/MainAppService.h"

#include "Core/Updates/UpdaterService.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/UniqueId.h"
#include "Platform/Desktop/Dialogs/UserNotificationCenter.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"

#include <QApplication>
#include <QWidget>

namespace {

const auto actionButton = QStringLiteral("ACTION_BUTTON");
const auto otherButton = QStringLiteral("OTHER_BUTTON");

void bringApplicationForward()
{
    for (auto* window : QApplication::topLevelWidgets()) {
        const auto type = window->windowType();
        const auto isOrdinary = type == Qt::Window || type == Qt::Dialog;
        // The icon in the panel is a window too.
        const auto isManaged = !window->windowFlags().testFlag(Qt::BypassWindowManagerHint);
        if (window->isVisible() && isOrdinary && isManaged)
            return DesktopWindows::activate(*window);
    }
}

}

void MainAppService::requestNotificationPermission()
{
    Log::info("[MainAppService] Notification permission granted: ",
        UserNotificationCenter::shared().isAvailable());
}

void MainAppService::showNotification(const QString& title, const QString& message)
{
    showNotificationWithOptions(title, message, {}, true);
}

void MainAppService::showNotificationWithOptions(const QString& title, const QString& message,
    const std::optional<QString>& subtitle, bool sound)
{
    Log::debug("[MainAppService] showNotification: ", title);
    const UserNotification notification { .title = title,
        .subtitle = subtitle.value_or(QString()),
        .body = message,
        .playsSound = sound };
    UserNotificationCenter::shared().post(notification, [title](const Outcome<void>& outcome) {
        if (outcome)
            Log::info("[MainAppService] Notification request added: ", title);
        else
            Log::error("[MainAppService] Failed to deliver notification: ", outcome.errorText());
    });
}

void MainAppService::showNotificationWithActions(const QString& title, const QString& message,
    const std::optional<QString>& actionButtonTitle, const std::optional<QString>& otherButtonTitle,
    NotificationReply reply)
{
    UserNotification notification {
        .identifier = uniqueId(),
        .title = title,
        .body = message,
    };
    if (actionButtonTitle) {
        notification.buttons.append({ actionButton, *actionButtonTitle });
        if (otherButtonTitle)
            notification.buttons.append({ otherButton, *otherButtonTitle });
    }
    {
        std::scoped_lock lock(m_callbackLock);
        m_notificationCallbacks.insert(notification.identifier, std::move(reply));
    }
    UserNotificationCenter::shared().post(notification,
        [this, title, identifier = notification.identifier](const Outcome<void>& outcome) {
            if (outcome) {
                Log::debug("[MainAppService] Notification request with actions added: ", title);
                return;
            }
            Log::error("[MainAppService] Failed to deliver notification with actions: ",
                outcome.errorText());
            if (const auto reply = takeNotificationCallback(identifier))
                reply(false, outcome.errorText());
        });
}

MainAppService::NotificationReply MainAppService::takeNotificationCallback(
    const QString& identifier)
{
    std::scoped_lock lock(m_callbackLock);
    return m_notificationCallbacks.take(identifier);
}

void MainAppService::notificationClicked(const QString& identifier, const QString& buttonId)
{
    const auto isBody = buttonId.isEmpty();
    if (const auto reply = takeNotificationCallback(identifier)) {
        const auto isClicked = isBody || buttonId == actionButton;
        Log::debug("[MainAppService] Notification response: ", identifier,
            ", action: ", isBody ? QStringLiteral("default") : buttonId, ", clicked: ", isClicked);
        if (isClicked)
            bringApplicationForward();
        reply(isClicked, {});
    } else if (identifier == UpdaterService::reminderNotificationIdentifier && isBody) {
        UpdaterService::shared().checkForUpdates();
        Log::info("[MainAppService] Update reminder tapped, bringing update alert to front");
    }
}
