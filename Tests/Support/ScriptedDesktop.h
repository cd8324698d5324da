#pragma once

#include "Platform/Desktop/Input/InputPoster.h"
#include "Platform/Desktop/Input/Pasteboard.h"
#include "Platform/Desktop/Input/PointerTap.h"
#include "Platform/Desktop/Panel/StatusIcon.h"
#include "Platform/Desktop/Programs/FileManagerProgram.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Tests/Support/Substitute.h"

#include <chrono>
#include <QHash>
#include <QIcon>
#include <QStringList>

/// A desktop that a test lays out: it says which windows there are and what is selected in them,
/// clicks, and reads what came of it. Stands in for all services of windows and input.
class ScriptedDesktop : public PointerTap,
                        public DesktopWindows,
                        public InputPoster,
                        public FileManagerProgram,
                        public StatusIcon {
public:
    ScriptedDesktop() = default;

    /// What the file manager copies from a window, and when; without a delay never.
    struct Selection {
        QList<Pasteboard::Content> contents;
        std::optional<std::chrono::milliseconds> delay = std::chrono::milliseconds(0);
    };

    /// From front to back. Without a list the window manager keeps none.
    std::optional<QList<Window>> windows = QList<Window>();
    std::optional<WindowId> active;
    QRect visibleArea { 0, 0, 1280, 770 };
    QStringList fileManagers { "thunar.desktop" };
    QHash<WindowId, Selection> selections;
    /// The file manager tells no others.
    QHash<WindowId, QString> shownFolders;
    /// False: another program holds the buttons.
    bool canStart = true;
    /// False: the layout has no letter c.
    bool canCopy = true;

    /// A click of the user; answers whether other programs get it.
    PointerTap::Answer press(int button, const QPoint& point);
    /// As after an answer that came too late.
    void switchOffTap();
    /// The oldest icon unless another one is named.
    void clickStatusIcon(StatusIcon::Button button, qsizetype index = 0);

    QList<int> watchedButtons;
    QList<WindowId> activated;
    QList<InputPoster::Record> posted;
    /// Posted clicks that the tap let pass.
    QList<QPoint> passed;
    /// Another program's menu is open, and all clicks go there.
    bool isPointerTaken = false;
    int copyCommands = 0;
    /// The file manager can show our menu.
    bool hasMenu = true;
    /// The file manager has been open for longer than the program is installed.
    bool isOutdated = false;
    /// The file manager hears nobody.
    bool isHung = false;
    /// The file manager is in the middle of a copy.
    bool isCopying = false;
    int restarts = 0;
    struct ShownIcon {
        QIcon icon;
        QString title;
        QString toolTip;
        StatusIcon::ClickHandler clicked;
    };
    RxState<bool> panelShowsIcons { true };
    /// The icons in the panel, the oldest first.
    QList<std::shared_ptr<ShownIcon>> statusIcons;

    bool start(const QList<int>& buttons, PointerTap::Handler handler) override;
    void stop() override;
    std::optional<QList<Window>> visibleWindows() override { return windows; }
    QList<Window> allWindows() override { return windows.value_or(QList<Window>()); }
    std::optional<WindowId> activeWindow() override { return active; }
    bool isAnswering(WindowId, std::chrono::milliseconds) override { return !isHung; }
    void activate(WindowId window) override;
    void close(WindowId) override { }
    bool isInVisibleArea(const QPoint& point) override { return visibleArea.contains(point); }
    bool post(const QList<InputPoster::Record>& records) override;
    bool isHeld(int) override { return false; }
    bool owns(const Window& window) override;
    void selectFileAt(WindowId, const QPoint&, std::chrono::milliseconds,
        std::function<void(const std::optional<PointedFile>&)> answer) override
    {
        answer(std::nullopt);
    }
    void askForFolder(const QString& folder, WindowId window,
        std::function<void(std::optional<bool>)> answer) override
    {
        const auto shown = shownFolders.constFind(window);
        answer(shown != shownFolders.constEnd() ? std::optional(*shown == folder) : std::nullopt);
    }
    bool copySelection() override;
    bool loadsLibraries() override { return hasMenu; }
    bool lacks(const QString&) override { return isOutdated; }
    bool isAtWork() override { return isCopying; }
    void restart(std::function<void()> ended) override;
    std::unique_ptr<StatusIcon::Item> show(const QString& name, const QIcon& icon,
        const QString& toolTip, StatusIcon::ClickHandler clicked) override;
    RxStateProjection<bool> hasPanel() override { return panelShowsIcons.projection(); }

private:
    PointerTap::Handler m_handler;
    Substitute<PointerTap> m_tap { *this };
    Substitute<DesktopWindows> m_windows { *this };
    Substitute<InputPoster> m_input { *this };
    Substitute<FileManagerProgram> m_fileManager { *this };
    Substitute<StatusIcon> m_icons { *this };
};
