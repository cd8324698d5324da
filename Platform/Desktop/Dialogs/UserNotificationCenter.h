#pragma once

#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Queues/Outcome.h"
#include "Platform/Base/Service.h"

#include <functional>
#include <QList>
#include <QString>

/// A message that the desktop shows to the user.
struct UserNotification {
    struct Button {
        QString id;
        QString title;
    };

    /// A later notification with the same identifier replaces this one. Clicks on one without an
    /// identifier aren't told.
    QString identifier = {};
    QString title;
    QString subtitle = {};
    QString body = {};
    /// What a click on it does, in a word or two, where it does something. Some desktops show it on
    /// a button.
    QString clickTitle = {};
    QList<Button> buttons = {};
    bool playsSound = true;
    /// Otherwise the desktop forgets it as soon as it has been seen.
    bool staysInList = true;
};

/// The desktop's notifications. Texts are shown as they are, markup included.
class UserNotificationCenter : public Service<UserNotificationCenter> {
public:
    /// An empty button id stands for a click on the notification itself.
    using ClickHandler = std::function<void(const QString& identifier, const QString& buttonId)>;

    virtual void post(
        const UserNotification& notification, std::function<void(const Outcome<void>&)> completion)
        = 0;
    virtual void remove(const QString& identifier) = 0;
    /// On the main thread.
    virtual Disposable observeClicks(ClickHandler handler) = 0;
    /// Does something on this desktop show notifications?
    virtual bool isAvailable() = 0;

    static UserNotificationCenter& real();
};
