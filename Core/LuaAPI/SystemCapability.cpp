/*
 * Holds the fixed texts of the capabilities in one table, from which the name for code, the
 * translated name and the settings address are all read; the way back from a name searches that
 * same table.
 */
#include "Core/LuaAPI/SystemCapability.h"

#include "Platform/Base/Localized.h"

namespace {

struct Texts {
    const char* rawValue;
    const char* displayName;
    const char* settingsPage;
};

const Texts& textsOf(SystemCapability capability)
{
    // The rows stand in the order of the enum, whose number is the index: ScreenRecording is 2 and
    // finds the third row.
    static constexpr Texts texts[] = {
        { "accessibility", "辅助功能", "Privacy_Accessibility" },
        { "location", "位置服务", "Privacy_LocationServices" },
        { "screenRecording", "屏幕录制", "Privacy_ScreenCapture" },
        { "bluetooth", "蓝牙", "Privacy_Bluetooth" },
    };
    return texts[int(capability)];
}

}

QString rawValue(SystemCapability capability) { return textsOf(capability).rawValue; }

std::optional<SystemCapability> systemCapability(const QString& text)
{
    for (const auto capability : allSystemCapabilities) {
        if (rawValue(capability) == text)
            return capability;
    }
    return std::nullopt;
}

QString displayName(SystemCapability capability)
{
    return localized(textsOf(capability).displayName);
}

QString settingsURL(SystemCapability capability)
{
    return QString("x-apple.systempreferences:com.apple.preference.security?")
        + textsOf(capability).settingsPage;
}
