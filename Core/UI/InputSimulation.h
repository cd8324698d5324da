#pragma once

#include <functional>
#include <QPointF>
#include <QStringList>

/// Types, clicks and scrolls as the user would, with keys and buttons by the names that plugins use
/// and points in the server's pixels. Each call returns when all has been sent, and throws what
/// hinders it. What takes long asks again and again whether to go on.
namespace InputSimulation {

using GoesOn = std::function<bool()>;

struct Click {
    /// "right", "middle" or "center"; anything else is the left one.
    QString button = QStringLiteral("left");
    /// Below 1 nothing happens.
    qint64 count = 1;
    QStringList modifiers {};
};

void type(const QString& text, const GoesOn& goesOn);
void pressKey(const QString& key, const QStringList& modifiers);
void click(const QPointF& point, const Click& click, const GoesOn& goesOn);
void move(const QPointF& point);
void drag(const QPointF& from, const QPointF& to, const QString& button, double seconds,
    const GoesOn& goesOn);
/// In pixels; positive is to the left and up.
void scroll(double horizontal, double vertical, const GoesOn& goesOn);

}
