/*
 * Draws the tray icon and plugin items on imitated panels, then opens real menus and grabs them.
 * Each menu is saved by a callback that ObservedMenus runs while it's open, so the callback has to
 * be set before the menu is brought up. The context menu goes the whole way, from a mouse press on
 * a scripted desktop to the popup.
 */
#include "Tests/Gallery/MenuPictures.h"

#include "App/Menus/GlobalContextMenuService.h"
#include "App/Menus/StatusMenuController.h"
#include "Core/UI/StatusBarMenu.h"
#include "Platform/Desktop/Panel/PanelDrawing.h"
#include "Platform/Images/Pictures.h"
#include "Platform/Images/Symbols.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "Tests/Support/ScriptedMenus.h"
#include "Tests/Support/ScriptedPasteboard.h"
#include "Tests/Support/ScriptedPrivacy.h"

#include <QApplication>
#include <QPainter>
#include <QUrl>
#include <QWidget>

namespace {

// Expects an open popup. Several rounds let events follow that were posted by earlier ones.
// Closing the menu keeps it out of the way of the next.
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
    // Each half is 22 + 2 * 4 = 30 wide, so the icons start at 4 and at 34, which is 4 into the
    // light half.
    for (const auto left : { margin, size + 3 * margin })
        Pictures::icon("StatusBar").paint(&painter, left, margin, size, size);
    painter.end();
    panel.save(path);
}

/// Items of plugins: with room for their titles and in squares; on a dark panel, on a light one and
/// on both where they don't tell their colours.
void saveStatusItems(const QString& path)
{
    const auto star
        = PanelDrawing::mask(Symbols::image("star", 18, Qt::white, Symbols::Weight::Regular, 4));
    const QList<PanelDrawing> items { { star }, { star, "25:00" }, { {}, "25:00" },
        { {}, "CPU 12%" }, { {}, "一个很长的标题" } };
    constexpr int cell = 54;
    constexpr int line = 30;
    const auto ratio = qApp->devicePixelRatio();
    // Each item gets two cells, one for each width: five items make 540 by 120 logical pixels.
    QImage panel(QSize(2 * cell * int(items.size()), 4 * line) * ratio, QImage::Format_RGB32);
    panel.setDevicePixelRatio(ratio);
    QPainter painter(&panel);
    for (int row = 0; row < 4; ++row) {
        const bool isDark = row % 2 == 0;
        // The width here is in device pixels; with a ratio above 1 the rectangle runs past the
        // right edge and is cut off there.
        painter.fillRect(0, row * line, panel.width(), line, isDark ? "#2b2b2b" : "#e8e8e8");
        // Rows 0 and 1 pass a colour that suits a dark and a light panel. Rows 2 and 3 repeat the
        // two grounds without one, so a single drawing has to be readable on both.
        const auto color = row < 2 ? std::optional(isDark ? QColor("#eeeeee") : QColor("#222222"))
                                   : std::nullopt;
        QPoint place(4, row * line + 4);
        for (const auto& item : items) {
            for (const auto width : { item.neededWidth(), PanelDrawing::usualSize }) {
                painter.drawImage(
                    place, item.image({ width, PanelDrawing::usualSize }, ratio, color));
                // Moves on by the width just drawn, so items don't line up between cells of
                // different content.
                place += QPoint(width + 10, 0);
            }
        }
    }
    painter.end();
    panel.save(path);
}

Menu markedMenu()
{
    const auto entry = [](const char* title, const char* icon, bool isChecked) {
        return Value::dictionary(
            { { "title", title }, { "icon", icon }, { "checked", isChecked } });
    };
    // Covers a checked item with an icon, an unchecked one with an icon and a checked one without.
    return statusBarMenu(
        { entry("速查卡 Cards", "sf:star", true), entry("搜索 Search", "sf:magnifyingglass", false),
            entry("全部 All", "", true) },
        {});
}

}

void saveMenuPictures(const QString& prefix)
{
    saveIcon(prefix + "tray-icon.png");
    saveStatusItems(prefix + "tray-items.png");

    ObservedMenus menus;
    menus.whileOpen = [&] { saveOpenMenu(prefix + "marked-menu.png"); };
    menus.popUp(markedMenu(), { 40, 40 });
    StatusMenuController status;
    menus.whileOpen = [&] { saveOpenMenu(prefix + "tray-menu.png"); };
    menus.popUp(status.currentMenu(), { 40, 40 });

    // These stand in for the system and are declared before the service, so they are there when
    // it's made and outlive it.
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
    // Entries from the menus above would end the loop below before the context menu has come.
    menus.shown.clear();
    menus.whileOpen = [&] { saveOpenMenu(prefix + "context-menu.png"); };
    desktop.press(3, point);
    // Sleeps until events arrive and has no time limit, so it ends only once a menu has been
    // shown.
    while (menus.shown.isEmpty())
        QApplication::processEvents(QEventLoop::WaitForMoreEvents);
}
