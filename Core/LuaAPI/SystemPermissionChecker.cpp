/*
 * Turns what PrivacyState knows about the desktop into one of four statuses that are the same for
 * every capability. The statusOf overloads translate both the present state and later changes, so
 * the two can't disagree. ensurePermission builds on status: it asks once, and unless the answer
 * is Authorized it shows a dialog and may open the settings. Bluetooth is the one capability whose
 * present status may have to be waited for.
 */
#include "Core/LuaAPI/SystemPermissionChecker.h"

#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Desktop/Devices/PrivacyState.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Programs/DesktopSettings.h"

#include <utility>

namespace {

using Status = SystemPermissionStatus;

Status statusOf(bool isGranted) { return isGranted ? Status::Authorized : Status::Denied; }

Status statusOf(LocationAuthorization authorization)
{
    switch (authorization) {
    case LocationAuthorization::NotDetermined: return Status::NotDetermined;
    case LocationAuthorization::Restricted: return Status::Restricted;
    case LocationAuthorization::Always: return Status::Authorized;
    // Plugins run in the background too.
    case LocationAuthorization::WhenInUse:
    case LocationAuthorization::Denied: return Status::Denied;
    }
    Q_UNREACHABLE();
}

Status statusOf(BluetoothState state)
{
    switch (state) {
    case BluetoothState::Unknown:
    case BluetoothState::Resetting: return Status::NotDetermined;
    case BluetoothState::Unsupported: return Status::Restricted;
    case BluetoothState::Unauthorized: return Status::Denied;
    // Switched off is the user's choice, not a missing permission.
    case BluetoothState::PoweredOff:
    case BluetoothState::PoweredOn: return Status::Authorized;
    }
    Q_UNREACHABLE();
}

// Waits only while the state is Unknown, at most 60 seconds, and gives Unknown again if nothing
// came, which status reports as NotDetermined. On the main queue it answers at once with whatever
// is there, since a wait would hold up everything else that queue has to run.
BluetoothState knownBluetoothState()
{
    constexpr auto longestWait = std::chrono::seconds(60);
    const auto bluetooth = PrivacyState::shared().bluetooth();
    if (bluetooth.value() != BluetoothState::Unknown || MainQueue::isCurrent())
        return bluetooth.value();
    const Answer<BluetoothState> known;
    const auto subscription = bluetooth.subscribe([known](BluetoothState state) {
        if (state != BluetoothState::Unknown)
            known.give(state);
    });
    const auto state = known.wait(longestWait);
    subscription.dispose();
    return state.value_or(BluetoothState::Unknown);
}

/// Is there a page in the desktop's settings that can help?
bool hasSettings(SystemCapability capability)
{
    return capability == SystemCapability::Location || capability == SystemCapability::Bluetooth;
}

// The value at the time of subscribing is remembered and the next one compared with it, so a first
// report of the present value is dropped. States are compared, not statuses: from PoweredOn to
// PoweredOff the handler hears Authorized again.
template <class State> Observable<Status> changesOf(const RxStateProjection<State>& state)
{
    return Observable<Status>([state](const Observable<Status>::Handler& handler) {
        return state.subscribe([last = state.value(), handler](const State& value) mutable {
            if (std::exchange(last, value) != value)
                handler(statusOf(value));
        });
    });
}

}

SystemPermissionStatus SystemPermissionChecker::status(SystemCapability capability)
{
    auto& privacy = PrivacyState::shared();
    switch (capability) {
    case SystemCapability::Accessibility: return statusOf(privacy.accessibility().value());
    case SystemCapability::Location: return statusOf(privacy.location().value());
    case SystemCapability::ScreenRecording: return statusOf(privacy.screenRecording().value());
    case SystemCapability::Bluetooth: return statusOf(knownBluetoothState());
    }
    // A new capability needs a case in this switch and in those of obstacle and statusChanges,
    // since reaching this point is undefined behavior.
    Q_UNREACHABLE();
}

bool SystemPermissionChecker::isAuthorized(SystemCapability capability)
{
    return status(capability) == Status::Authorized;
}

// Anything but Authorized leads to the dialog, NotDetermined too. The answer is false even when
// the user goes to the settings, so a permission granted there counts from the next call.
bool SystemPermissionChecker::ensurePermission(SystemCapability capability, const QString& plugin)
{
    const auto current = status(capability);
    if (current == Status::Authorized)
        return true;
    Log::warning("[SystemPermissionChecker] ", rawValue(capability),
        " permission not granted, showing dialog");
    // None brings a service or adapter that isn't there.
    const bool canOpenSettings = hasSettings(capability) && current != Status::Restricted;
    const Alert alert {
        .message = localized("「%@」不可用", displayName(capability)),
        .detail = localized("「%@」想要使用「%@」。", plugin, displayName(capability)) + "\n\n"
            + obstacle(capability),
        .style = Alert::Style::Warning,
        .buttons = canOpenSettings ? QStringList { localized("打开系统设置"), localized("取消") }
                                   : QStringList { localized("确定") },
    };
    // The single button of the other dialog is also the first one, so 0 alone doesn't mean that
    // the user wants the settings.
    if (alert.ask() == 0 && canOpenSettings)
        openSettings(capability);
    return false;
}

QString SystemPermissionChecker::obstacle(SystemCapability capability)
{
    switch (capability) {
    case SystemCapability::Accessibility:
    case SystemCapability::ScreenRecording:
        return localized(
            "Wayland 会话不允许程序使用其他窗口和屏幕内容。请注销，并在登录界面选择 X11 "
            "会话。");
    case SystemCapability::Location: return localized("这个桌面没有位置服务。");
    case SystemCapability::Bluetooth: return localized("没有找到蓝牙适配器。");
    }
    Q_UNREACHABLE();
}

void SystemPermissionChecker::openSettings(SystemCapability capability)
{
    // Only a capability with a page passes its name, such as "bluetooth"; the address from
    // settingsURL serves just the log here.
    if (!openDesktopSettings(hasSettings(capability) ? rawValue(capability) : QString()))
        Log::warning("[SystemPermissionChecker] No settings found for ", settingsURL(capability));
}

Observable<SystemPermissionStatus> SystemPermissionChecker::statusChanges(
    SystemCapability capability)
{
    auto& privacy = PrivacyState::shared();
    switch (capability) {
    case SystemCapability::Accessibility: return changesOf(privacy.accessibility());
    case SystemCapability::Location: return changesOf(privacy.location());
    case SystemCapability::ScreenRecording: return changesOf(privacy.screenRecording());
    // No wait here: while the state is Unknown, the first known one arrives as a change.
    case SystemCapability::Bluetooth: return changesOf(privacy.bluetooth());
    }
    Q_UNREACHABLE();
}
