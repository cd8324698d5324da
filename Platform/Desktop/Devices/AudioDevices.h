#pragma once

#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Service.h"

#include <functional>
#include <optional>
#include <QList>
#include <QString>

/// Loudspeakers and microphones. From any thread; a question may wait for the sound server.
class AudioDevices : public Service<AudioDevices> {
public:
    enum class Direction { Output, Input };

    struct Device {
        /// Only devices of one direction have different numbers.
        quint32 id = 0;
        QString name {};
        bool isDefault = false;
    };
    struct Output {
        /// 0 to 1.
        double volume = 0;
        bool isMuted = false;
    };

    virtual bool hasServer() = 0;
    virtual QList<Device> all(Direction direction) = 0;
    /// False when there is no such device.
    virtual bool setDefault(Direction direction, quint32 id) = 0;

    /// The default output; nothing when there is none.
    virtual std::optional<Output> output() = 0;
    /// For all its channels; their balance stays.
    virtual bool setVolume(double volume) = 0;
    virtual bool setMuted(bool isMuted) = 0;

    /// Calls on a thread of its own when another device has become the default one, and with none
    /// when the last has gone. Goes on when the server is started anew.
    using Handler = std::function<void(Direction direction, const std::optional<Device>& device)>;
    virtual Disposable observeDefaults(Handler handler) = 0;

    static AudioDevices& real();
};
