#include "Core/UI/NotificationReplies.h"

#include "Core/Updates/UpdaterService.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Values/UniqueId.h"
#include "Platform/Desktop/Dialogs/UserNotificationCenter.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/UserRequest.h"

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

NotificationReplies& NotificationReplies::shared()
{
    // Never destroyed: the desktop may still answer while the process exits.
    static auto* replies = new NotificationReplies;
    return *replies;
}

NotificationReplies::NotificationReplies()
{
    const auto observeClicks = [this] {
        UserNotificationCenter::shared().observeClicks(
            [this](const QString& identifier, const QString& buttonId) {
                notificationClicked(identifier, buttonId);
            });
    };
    // Another thread must not wait here: the main thread may be asking for this object too.
    if (MainQueue::isCurrent())
        observeClicks();
    else
        MainQueue::post(observeClicks);
}

void NotificationReplies::show(const QString& title, const QString& message,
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

void NotificationReplies::showWithActions(const QString& title, const QString& message,
    const std::optional<QString>& actionButtonTitle, const std::optional<QString>& otherButtonTitle,
    Reply reply)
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
    post(notification, [reply = std::move(reply)](bool isClicked, const auto& failure) {
        if (isClicked)
            bringApplicationForward();
        reply(isClicked, failure);
    });
}

void NotificationReplies::showWithClick(UserNotification notification, std::function<void()> click)
{
    notification.identifier = uniqueId();
    post(notification, [click = std::move(click)](bool isClicked, const auto&) {
        if (isClicked)
            click();
    });
}

void NotificationReplies::post(const UserNotification& notification, Reply reply)
{
    {
        std::scoped_lock lock(m_lock);
        m_replies.insert(notification.identifier, std::move(reply));
    }
    UserNotificationCenter::shared().post(notification,
        [this, title = notification.title, identifier = notification.identifier](
            const Outcome<void>& outcome) {
            if (outcome) {
                Log::debug("[MainAppService] Notification request with actions added: ", title);
                return;
            }
            Log::error("[MainAppService] Failed to deliver notification with actions: ",
                outcome.errorText());
            if (const auto reply = takeReply(identifier))
                reply(false, outcome.errorText());
        });
}

NotificationReplies::Reply NotificationReplies::takeReply(const QString& identifier)
{
    std::scoped_lock lock(m_lock);
    return m_replies.take(identifier);
}

void NotificationReplies::notificationClicked(const QString& identifier, const QString& buttonId)
{
    UserRequest::note();
    const auto isBody = buttonId.isEmpty();
    if (const auto reply = takeReply(identifier)) {
        const auto isClicked = isBody || buttonId == actionButton;
        Log::debug("[MainAppService] Notification response: ", identifier,
            ", action: ", isBody ? QStringLiteral("default") : buttonId, ", clicked: ", isClicked);
        reply(isClicked, {});
    } else if (identifier == UpdaterService::reminderNotificationIdentifier && isBody) {
        UpdaterService::shared().checkForUpdates();
        Log::info("[MainAppService] Update reminder tapped, bringing update alert to front");
    }
}
