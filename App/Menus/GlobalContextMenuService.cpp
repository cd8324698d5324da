/*
 * Keeps the pointer tap in step with the stored settings and decides for each press whether it is
 * swallowed for our menu or goes on to the program below. A swallowed press sets m_isMenuShowing
 * and leads to showMenu on a later turn of the main queue; the flag falls when the menu has closed
 * or the click is given back. Changed settings go through apply, which stops the tap and starts it
 * with the new buttons.
 */
#include "App/Menus/GlobalContextMenuService.h"

#include "App/Menus/ClickedPlace.h"
#include "App/Menus/ClipboardLoan.h"
#include "Core/Data/Preferences.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Devices/PrivacyState.h"

#include <chrono>

using namespace std::chrono_literals;

namespace {

/// A window that was just activated needs a moment before it takes a command.
constexpr auto activationTime = 150ms;

}

QList<int> GlobalContextMenuService::Settings::buttons() const
{
    // With only the right click overridden this is a list of one, button 3; with neither setting
    // on it is empty.
    QList<int> buttons;
    if (enableMiddleButton)
        buttons.append(middleButton);
    if (overrideRightClick)
        buttons.append(rightButton);
    return buttons;
}

GlobalContextMenuService& GlobalContextMenuService::shared()
{
    // Made at the first call and not destroyed at exit, so other statics can still use it while
    // they are torn down.
    static auto* service = new GlobalContextMenuService;
    return *service;
}

// Only loads the settings. No click is watched until setup() is called, directly or through
// apply().
GlobalContextMenuService::GlobalContextMenuService()
    : m_settings(storedSettings())
{
    Log::info("[GlobalContextMenu] Service initialized");
    Log::info("[GlobalContextMenu] Settings loaded - middleButton: ", m_settings.enableMiddleButton,
        ", rightClick: ", m_settings.overrideRightClick, ", systemMenuPosition: ",
        Preference<SystemMenuPosition>::stored(m_settings.systemMenuPosition));
}

GlobalContextMenuService::~GlobalContextMenuService() { teardown(); }

GlobalContextMenuService::Settings GlobalContextMenuService::storedSettings()
{
    return { Preferences::middleButtonMenu.value(), Preferences::overrideRightClick.value(),
        Preferences::systemMenuPosition.value() };
}

bool GlobalContextMenuService::updateSettings(
    bool enableMiddleButton, bool overrideRightClick, SystemMenuPosition systemMenuPosition)
{
    Preferences::middleButtonMenu.setValue(enableMiddleButton);
    Preferences::overrideRightClick.setValue(overrideRightClick);
    Preferences::systemMenuPosition.setValue(systemMenuPosition);
    // On a full disk the old ones go on holding.
    apply(storedSettings());
    // True also when both buttons are switched off, since then there is nothing to watch. False
    // means that a menu is wanted but the tap could not be started.
    return m_isEnabled || !m_settings.isGlobalMenuEnabled();
}

void GlobalContextMenuService::readSettings()
{
    // Equal settings leave a running tap alone; apply would stop and restart it.
    if (const auto settings = storedSettings(); settings != m_settings)
        apply(settings);
}

void GlobalContextMenuService::apply(const Settings& settings)
{
    m_settings = settings;
    Log::info("[GlobalContextMenu] Settings updated");
    // setup() returns early while a tap is running, so without this the tap would go on with the
    // old buttons.
    teardown();
    if (m_settings.isGlobalMenuEnabled())
        setup();
}

bool GlobalContextMenuService::hasAccessibilityPermission() const
{
    return PrivacyState::shared().accessibility().value();
}

void GlobalContextMenuService::requestAccessibilityPermission() const
{
    if (!hasAccessibilityPermission())
        Log::warning("[GlobalContextMenu] Clicks can be followed in an X11 session only");
}

bool GlobalContextMenuService::setup()
{
    if (!m_settings.isGlobalMenuEnabled()) {
        Log::warning("[GlobalContextMenu] Setup skipped - global menu mode is disabled");
        return false;
    }
    // Calling it again is a success and doesn't touch the running tap.
    if (m_isEnabled) {
        Log::warning("[GlobalContextMenu] Already enabled");
        return true;
    }
    if (!hasAccessibilityPermission()) {
        Log::error("[GlobalContextMenu] Accessibility permission not granted");
        return false;
    }
    // A failed start leaves m_isEnabled false, so a later call can try again.
    m_isEnabled = PointerTap::shared().start(m_settings.buttons(),
        [this](const PointerTap::Event& event) { return handleEvent(event); });
    if (m_isEnabled)
        Log::info("[GlobalContextMenu] Event tap enabled successfully");
    else
        Log::error("[GlobalContextMenu] Failed to create CGEventTap");
    return m_isEnabled;
}

void GlobalContextMenuService::teardown()
{
    // The flag is cleared in the same step as it is read, so stop() is called once for each
    // successful start, also when the destructor comes after a teardown.
    if (!std::exchange(m_isEnabled, false))
        return;
    PointerTap::shared().stop();
    Log::info("[GlobalContextMenu] Event tap disabled");
}

PointerTap::Answer GlobalContextMenuService::handleEvent(const PointerTap::Event& event)
{
    using Answer = PointerTap::Answer;
    if (event.kind == PointerTap::Event::Kind::SwitchedOff) {
        if (m_isEnabled)
            Log::warning("[GlobalContextMenu] Event tap was disabled, re-enabling");
        // Our own press has gone by as well.
        m_ownPress = {};
        return Answer::Pass;
    }
    // The mark is good for one press: the exchange leaves an empty timer, which counts as expired.
    // This comes before the check for an open menu, which would swallow the press meant for the
    // file manager.
    if (!std::exchange(m_ownPress, {}).hasExpired()) {
        Log::debug("[GlobalContextMenu] Passing through our own synthetic event");
        return Answer::Pass;
    }
    if (event.button != middleButton && event.button != rightButton)
        return Answer::Pass;
    if (m_isMenuShowing)
        return Answer::Swallow;
    const bool isMiddle = event.button == middleButton;
    // Each button has its own setting; a press of one that is switched off goes on untouched.
    if (isMiddle ? !m_settings.enableMiddleButton : !m_settings.overrideRightClick)
        return Answer::Pass;

    // One object answers both questions and names the target below, so all three go by the same
    // state of the windows.
    const ClickedPlace place(event.point);
    const bool inWindow = place.isInFinderWindow();
    const bool onDesktop = place.isOnDesktop();
    if (!inWindow && !onDesktop)
        return Answer::Pass;

    Log::debug("[GlobalContextMenu] ", isMiddle ? "Middle" : "Right",
        " button clicked (inWindow=", inWindow, ", onDesktop=", onDesktop, ")");
    // Set before anything is posted: a second press during the wait for activation is swallowed
    // and can't start another menu.
    m_isMenuShowing = true;
    const auto trigger = isMiddle ? MenuTrigger::MiddleClick : MenuTrigger::RightClick;
    // Posted, not called, because showMenu may take long and the tap waits for the answer to this
    // press.
    const auto show = [this, point = event.point, trigger] { showMenu(point, trigger); };
    // The copy command goes to the active window: it has to be the one that was pointed at.
    if (const auto target = place.target(); target && place.activeWindow() != target) {
        DesktopWindows::shared().activate(*target);
        MainQueue::postAfter(this, activationTime, show);
    } else {
        MainQueue::post(this, show);
    }
    return Answer::Swallow;
}
