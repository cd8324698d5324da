#pragma once

#include "Platform/Desktop/Windows/XDisplay.h"

#include <functional>
#include <QHash>
#include <QString>

/// What the desktop's settings program tells all others on the display, such as the theme's name
/// and how large everything is drawn.
class XSettings {
public:
    /// Without such a program there are none.
    static XSettings read(const XDisplay& display);
    /// Calls on the main thread whenever one of them has changed, also when the settings program
    /// starts later.
    static void follow(std::function<void()> handler);

    std::optional<QString> text(const QByteArray& name) const;
    std::optional<int> number(const QByteArray& name) const;

private:
    QHash<QByteArray, QString> m_texts;
    QHash<QByteArray, int> m_numbers;
};
