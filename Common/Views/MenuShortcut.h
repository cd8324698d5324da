#pragma once

#include <QContextMenuEvent>
#include <QCoreApplication>
#include <QShortcut>
#include <QWidget>

/// Opens the view's menu with Shift+F10, too. By itself the toolkit knows only the menu key, which
/// many keyboards lack.
inline void addMenuShortcut(QWidget& view)
{
    auto* keys = new QShortcut(QKeySequence("Shift+F10"), &view);
    keys->setContext(Qt::WidgetShortcut);
    QObject::connect(keys, &QShortcut::activated, &view, [&view] {
        QContextMenuEvent event(QContextMenuEvent::Keyboard, {}, {});
        QCoreApplication::sendEvent(&view, &event);
    });
}
