#include "Tests/Gallery/MenuPictures.h"

#include "App/Menus/GlobalContextMenuService.h"
#include "App/Menus/StatusMenuController.h"
#include "Platform/Images/Pictures.h"
#include "Tests/Support/ScriptedDesktop.h"

#include <QApplication>
#include <QPainter>
#include <QUrl>
#include <QWidget>

namespace {

void saveOpenMenu(const QString& path)
{
    auto* menu = QApplication::activePopupWidget();
    for (int round = 0; round < 5; ++round)
        QApplication::processEvents();
    menu->grab().save(path);
    menu->close();
}

/// The icon as a dark and as a light panel shows it.
void saveIcon(const QString& path)
{
    constexpr int size = 22;
    constexpr int margin = 4;
    const auto ratio = qApp->devicePixelRatio();
    QImage panel(QSize(2 * (size + 2 * margin), size + 2 * margin) * ratio, QImage::Format_RGB32);
    panel.setDevicePixelRatio(ratio);
    panel.fill("#2b2b2b");
    QPainter painter(&panel);
    painter.fillRect(size + 2 * margin, 0, size + 2 * margin, size + 2 * margin, "#e8e8e8");
    for (const auto left : { margin, size + 3 * margin })
        Pictures::icon("StatusBar").paint(&painter, left, margin, size, size);
    painter.end();
    panel.save(path);
}

}

void saveMenuPictures(const QString& prefix)
{
    saveIcon(prefix + "tray-icon.png");

    ObservedMenus menus;
    StatusMenuController status;
    menus.whileOpen = [&] { saveOpenMenu(prefix + "tray-menu.png"); };
    menus.popUp(status.currentMenu(), { 40, 40 });

    GrantedPrivacy privacy;
    ScriptedPasteboard pasteboard;
    ScriptedDesktop desktop;
    constexpr quint32 folder = 1;
    const QPoint point(40, 40);
    desktop.windows = { { folder, DesktopWindows::Window::Kind::Ordinary, desktop.visibleArea, 1,
        "thunar.desktop" } };
    desktop.active = folder;
    QByteArray files;
    for (const auto* path : { "/etc/hosts", "/etc/fstab", "/etc/passwd", "/etc/group" })
        files += QUrl::fromLocalFile(path).toEncoded() + '\n';
    desktop.selections[folder] = { { { "text/uri-list", files } } };
    GlobalContextMenuService service;
    service.updateSettings(false, true, SystemMenuPosition::Bottom);
    menus.shown.clear();
    menus.whileOpen = [&] { saveOpenMenu(prefix + "context-menu.png"); };
    desktop.press(3, point);
    while (menus.shown.isEmpty())
        QApplication::processEvents(QEventLoop::WaitForMoreEvents);
}
