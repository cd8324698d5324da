#pragma once

#include "Platform/Base/Queues/Rx.h"
#include "Platform/Base/Service.h"

#include <functional>
#include <memory>
#include <QIcon>
#include <QPoint>

/// Items in the panel of the desktop. On the main thread.
class StatusIcon : public Service<StatusIcon> {
public:
    enum class Button { Left, Right };
    /// With the place of the pointer, in the server's pixels.
    using ClickHandler = std::function<void(Button, const QPoint&)>;

    /// An icon, a title beside it, or both; it leaves the panel with this object.
    class Item {
    public:
        virtual ~Item() = default;
        virtual void setIcon(const QIcon& icon) = 0;
        virtual void setTitle(const QString& title) = 0;
        virtual void setToolTip(const QString& text) = 0;
    };

    /// The icon appears as soon as there is a panel that shows it. A mask takes the panel's colour
    /// for texts, where the panel tells it. Some panels keep settings for each name: whether the
    /// icon is hidden, and its place.
    virtual std::unique_ptr<Item> show(
        const QString& name, const QIcon& icon, const QString& toolTip, ClickHandler clicked)
        = 0;
    /// Does the desktop have a panel that shows icons?
    virtual RxStateProjection<bool> hasPanel() = 0;

    static StatusIcon& real();
};
