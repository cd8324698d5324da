#include "Core/Data/AppPaths.h"
#include "Core/LuaAPI/EventWatchers.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Desktop/Devices/AudioDevices.h"
#include "Platform/Desktop/Devices/SoundPlayer.h"
#include "Platform/Desktop/Devices/Speech.h"

#include <limits>
#include <QStandardPaths>

namespace {

using Direction = AudioDevices::Direction;

const auto defaultDeviceChanged = QStringLiteral("defaultDeviceChanged");

EventWatchers& watchers()
{
    static auto* registry = new EventWatchers({
        .type = "AudioWatcher",
        .idKey = "__audio_watcher_id",
        .idPrefix = "aud_",
        .stopFunction = "__audio_watcher_stop",
        .limit = 5,
        .limitMessage = "Maximum audio watcher limit reached (5)",
        .logTag = "[LuaPluginAPI+Audio]",
    });
    return *registry;
}

LuaResult volume(LuaPluginAPI&, const LuaArguments&)
{
    const auto output = AudioDevices::shared().output();
    return output ? LuaResult(output->volume) : LuaResult::failure("No output device found");
}

LuaResult setVolume(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto volume = arguments.number(0);
    if (!volume || std::isnan(*volume))
        return LuaResult::failure("Missing volume value (0.0-1.0)");
    auto& devices = AudioDevices::shared();
    if (!devices.output())
        return LuaResult::failure("No output device found");
    if (!devices.setVolume(std::clamp(*volume, 0.0, 1.0)))
        return LuaResult::failure("Failed to set volume");
    return true;
}

LuaResult isMuted(LuaPluginAPI&, const LuaArguments&)
{
    const auto output = AudioDevices::shared().output();
    return output && output->isMuted;
}

LuaResult setMuted(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto isMuted = arguments.value(0).boolean();
    if (!isMuted)
        return LuaResult::failure("Missing boolean argument");
    auto& devices = AudioDevices::shared();
    if (!devices.output())
        return LuaResult::failure("No output device found");
    if (!devices.setMuted(*isMuted))
        return LuaResult::failure("Failed to set mute state");
    return true;
}

/// The user's own sounds, then those of the program and of the desktop.
QStringList soundFiles(const QString& name)
{
    if (name.isEmpty() || name.contains('/'))
        return {};
    QStringList folders { AppPaths::resourcesDirectory() + "/sounds" };
    if (const auto own = Bundle::main().resource("Sounds"))
        folders.append(*own);
    folders += QStandardPaths::locateAll(QStandardPaths::GenericDataLocation,
        "sounds/freedesktop/stereo", QStandardPaths::LocateDirectory);
    QStringList files;
    for (const auto& folder : folders) {
        if (!Files::isFolder(folder))
            continue;
        for (const auto& file : Files::list(folder)) {
            if (file == name || file.section('.', 0, -2) == name)
                files.append(folder + '/' + file);
        }
    }
    return files;
}

/// Where nothing can be heard, that is the reason.
LuaResult notHeard(const QString& failure)
{
    const bool hasOutput = AudioDevices::shared().output().has_value();
    return LuaResult::failure(hasOutput ? failure : failure + ": No output device found");
}

LuaResult playSound(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [name] = arguments.all<QString>("Missing sound name");
    const auto files = soundFiles(name);
    for (const auto& file : files) {
        if (SoundPlayer::shared().playAudibly(file))
            return true;
    }
    const auto failure = "Sound '" + name + "' not found or failed to play";
    return files.isEmpty() ? LuaResult::failure(failure) : notHeard(failure);
}

LuaResult playFile(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path] = arguments.all<QString>("Missing file path");
    if (!Files::isFound(path))
        return LuaResult::failure("File not found: " + path);
    if (!SoundPlayer::shared().playAudibly(path))
        return notHeard("Failed to play audio file");
    return true;
}

LuaResult speak(LuaPluginAPI& api, const LuaArguments& arguments)
{
    constexpr auto timeLimit = std::chrono::seconds(300);
    const auto text = arguments.shownText(0).value_or(QString());
    if (text.isEmpty())
        return LuaResult::failure("Missing text argument");
    const auto given = arguments.options(1);
    Speech::Options options { .voice = given.text("voice"), .rate = given.number("rate") };
    if (const auto volume = given.number("volume"); volume && !std::isnan(*volume))
        options.volume = std::clamp(*volume, 0.0, 1.0);
    if (options.rate && std::isnan(*options.rate))
        options.rate.reset();
    const auto shallEnd = [&api] { return api.engine().stopsWork(); };
    if (!Speech::shared().speak(text, options, timeLimit, shallEnd))
        return notHeard("Failed to start speaking");
    return true;
}

LuaResult stopSpeaking(LuaPluginAPI&, const LuaArguments&)
{
    Speech::shared().stop();
    return true;
}

LuaResult voices(LuaPluginAPI&, const LuaArguments&)
{
    Value::List voices;
    for (const auto& voice : Speech::shared().voices()) {
        voices.append(Value::dictionary(
            { { "id", voice.id }, { "name", voice.name }, { "language", voice.language } }));
    }
    return voices;
}

/// The device functions of one direction.
LuaHandler listDevices(Direction direction)
{
    return [direction](LuaPluginAPI&, const LuaArguments&) -> LuaResult {
        Value::List devices;
        for (const auto& device : AudioDevices::shared().all(direction)) {
            devices.append(Value::dictionary({
                { "id", device.id },
                { "name", device.name },
                { "isDefault", device.isDefault },
            }));
        }
        return devices;
    };
}

LuaHandler setDefaultDevice(Direction direction)
{
    return [direction](LuaPluginAPI&, const LuaArguments& arguments) -> LuaResult {
        const auto [id] = arguments.all<qint64>("Missing device ID argument");
        const bool isPossible = id >= 0 && id <= std::numeric_limits<quint32>::max();
        if (isPossible && AudioDevices::shared().setDefault(direction, quint32(id)))
            return true;
        return LuaResult::failure(direction == Direction::Output
                ? "Failed to set default output device"
                : "Failed to set default input device");
    };
}

LuaResult watch(LuaPluginAPI& api, const LuaArguments& arguments)
{
    if (arguments.text(0) != defaultDeviceChanged)
        return LuaResult::failure("Invalid event. Must be defaultDeviceChanged");
    const auto callback = watcherCallback(arguments);
    return watchers().start(api, callback, defaultDeviceChanged, [](const HandleAddress& address) {
        return AudioDevices::shared().observeDefaults(
            [address](Direction direction, const std::optional<AudioDevices::Device>& device) {
                const auto event = Value::dictionary({
                    { "type", defaultDeviceChanged },
                    { "scope", direction == Direction::Output ? "output" : "input" },
                    { "deviceId", device ? qint64(device->id) : -1 },
                    { "deviceName", device ? device->name : "Unknown" },
                });
                watchers().deliver(address, { event });
            });
    });
}

}

const LuaAPIModule& audioModule()
{
    static const LuaAPIModule module {
        .path = "app.audio",
        .permission = "audio",
        .functions = {
            { .name = "volume", .handler = volume },
            { .name = "setVolume", .handler = setVolume, .failureValue = false },
            { .name = "isMuted", .handler = isMuted },
            { .name = "setMuted", .handler = setMuted, .failureValue = false },
            { .name = "playSound", .handler = playSound, .failureValue = false },
            { .name = "playFile", .handler = playFile, .failureValue = false },
            { .name = "speak", .handler = speak, .failureValue = false },
            { .name = "stopSpeaking", .handler = stopSpeaking },
            { .name = "voices", .handler = voices },
            { .name = "outputDevices", .handler = listDevices(Direction::Output) },
            { .name = "inputDevices", .handler = listDevices(Direction::Input) },
            { .name = "setDefaultOutputDevice",
                .since = "1.1.0",
                .handler = setDefaultDevice(Direction::Output),
                .failureValue = false },
            { .name = "setDefaultInputDevice",
                .since = "1.1.0",
                .handler = setDefaultDevice(Direction::Input),
                .failureValue = false },
            { .name = "watch", .since = "1.1.0", .handler = watch },
            watchers().stopAllWatchers(),
            watchers().listWatchers(),
        },
        .setup = [](LuaPluginAPI& api) { watchers().install(api); },
    };
    return module;
}
