#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <QHash>
#include <QString>

struct UserNotification;

/// Shows notifications and tells their senders what the user answered. From any thread.
class NotificationReplies {
public:
    using Reply = std::function<void(bool isClicked, const std::optional<QString>& failure)>;

    /// Follows the clicks from its first use.
    static NotificationReplies& shared();

    /// Without a reply.
    void show(const QString& title, const QString& message,
        const std::optional<QString>& subtitle = {}, bool sound = true);
    /// Replies at most once, on the main thread: true for a click on the notification or its first
    /// button. There is a second button only beside a first one.
    void showWithActions(const QString& title, const QString& message,
        const std::optional<QString>& actionButtonTitle,
        const std::optional<QString>& otherButtonTitle, Reply reply);

    /// For one that leads somewhere, as the title of its click says. Its identifier is chosen here.
    void showWithClick(UserNotification notification, std::function<void()> click);

private:
    NotificationReplies();

    void post(const UserNotification& notification, Reply reply);
    void notificationClicked(const QString& identifier, const QString& buttonId);
    Reply takeReply(const QString& identifier);

    std::mutex m_lock;
    QHash<QString, Reply> m_replies;
};
