#pragma once

#include "Core/Actions/MenuBuilder.h"
#include "Core/Data/MenuContext.h"
#include "Core/UI/GlobalContextMenu.h"
#include "Core/UI/Menu.h"
#include "Platform/Desktop/Input/PointerTap.h"

#include <chrono>
#include <memory>
#include <optional>
#include <QDeadlineTimer>
#include <QObject>

class ClickedPlace;
class ClipboardLoan;

/// Shows the user's menu items on a right or middle click over the file manager and the desktop.
/// On the main thread.
class GlobalContextMenuService : public QObject, public GlobalContextMenu {
public:
    enum class MenuTrigger { MiddleClick, RightClick };

    struct Settings {
        bool enableMiddleButton = false;
        bool overrideRightClick = false;
        SystemMenuPosition systemMenuPosition = SystemMenuPosition::Bottom;

        bool isGlobalMenuEnabled() const { return enableMiddleButton || overrideRightClick; }
        QList<int> buttons() const;
        bool operator==(const Settings&) const = default;
    };

    /// The file manager's time to copy its selection; a test on a busy machine gives it more.
    inline static std::chrono::milliseconds copyTime { 150 };
    /// Its time to select what was clicked. It needs a few milliseconds unless it is busy.
    inline static std::chrono::milliseconds selectionTime { 300 };

    static GlobalContextMenuService& shared();

    GlobalContextMenuService();
    ~GlobalContextMenuService() override;

    const Settings& settings() const { return m_settings; }
    bool updateSettings(bool enableMiddleButton, bool overrideRightClick,
        SystemMenuPosition systemMenuPosition) override;
    /// Works by what is stored now.
    void readSettings();

    bool hasAccessibilityPermission() const override;
    void requestAccessibilityPermission() const override;

    /// Begins to watch the clicks; true when they are watched afterwards.
    bool setup();
    void teardown();

private:
    static constexpr int middleButton = 2;
    static constexpr int rightButton = 3;

    static Settings storedSettings();
    void apply(const Settings& settings);
    PointerTap::Answer handleEvent(const PointerTap::Event& event);

    // What is selected there: GlobalContextMenuService+Selection.cpp
    struct FinderContext {
        QStringList selectedFiles;
        std::optional<QString> currentDirectory;
    };
    void showMenu(const QPoint& point, MenuTrigger trigger);
    void copySelection(const QPoint& point, MenuTrigger trigger);
    void borrowClipboard(const QPoint& point, MenuTrigger trigger);
    /// Nothing when what is selected has no path.
    void showMenuFor(
        const std::optional<QStringList>& paths, const QPoint& point, MenuTrigger trigger);
    void openMenu(const MenuContext& context, const QPoint& point, MenuTrigger trigger);
    /// The file manager does with the click what it does without us.
    void giveBack(MenuTrigger trigger);
    static FinderContext finderContext(const QStringList& selectedPaths, const ClickedPlace& place);

    // The menu: GlobalContextMenuService+Menu.cpp
    Menu buildMenu(const MenuContext& context, MenuTrigger trigger);
    static void addHeaderItems(Menu& menu, const MenuContext& context);
    MenuEntry makeSystemMenuItem();
    void showSystemContextMenu();
    /// Once the user has let go of the button.
    void replayClick(const QPoint& point, MenuTrigger trigger);
    void executeMenuItem(const MenuEntry& entry);

    Settings m_settings;
    bool m_isEnabled = false;
    /// From the press of the button until the menu has closed; other clicks are lost meanwhile.
    bool m_isMenuShowing = false;
    /// Until then the next press is our own and meant for the file manager. An open menu of another
    /// program may have taken it before the tap.
    QDeadlineTimer m_ownPress;
    std::optional<QPoint> m_lastMouseLocation;
    std::optional<MenuContext> m_cachedMenuContext;
    std::unique_ptr<ClipboardLoan> m_clipboardLoan;
};
