#include "Platform/Desktop/Devices/AudioDevices.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Rx.h"
#include "Platform/Base/Queues/SerialQueue.h"
#include "Platform/Desktop/Devices/SoundServer.h"

#include <algorithm>
#include <cmath>

namespace {

using Direction = AudioDevices::Direction;
using Device = AudioDevices::Device;
using Endpoint = SoundServer::Endpoint;

SoundServer::Direction side(Direction direction)
{
    return direction == Direction::Output ? SoundServer::Direction::Output
                                          : SoundServer::Direction::Input;
}

QByteArray defaultName(SoundServer& server, Direction direction)
{
    const auto defaults = server.defaults();
    return direction == Direction::Output ? defaults.output : defaults.input;
}

std::optional<Endpoint> defaultEndpoint(SoundServer& server, Direction direction)
{
    const auto name = defaultName(server, direction);
    for (const auto& endpoint : server.endpoints(side(direction))) {
        if (endpoint.name == name)
            return endpoint;
    }
    return std::nullopt;
}

class ServerDevices : public AudioDevices {
public:
    bool hasServer() override { return SoundServer::connect() != nullptr; }

    QList<Device> all(Direction direction) override
    {
        const auto server = SoundServer::connect();
        if (!server)
            return {};
        const auto name = defaultName(*server, direction);
        QList<Device> devices;
        for (const auto& endpoint : server->endpoints(side(direction)))
            devices.append({ endpoint.number, endpoint.description, endpoint.name == name });
        return devices;
    }

    bool setDefault(Direction direction, quint32 id) override
    {
        const auto server = SoundServer::connect();
        if (!server)
            return false;
        const auto endpoints = server->endpoints(side(direction));
        const auto endpoint = std::ranges::find(endpoints, id, &Endpoint::number);
        return endpoint != endpoints.end() && server->setDefault(side(direction), endpoint->name);
    }

    std::optional<Output> output() override
    {
        const auto server = SoundServer::connect();
        const auto endpoint = server ? defaultEndpoint(*server, Direction::Output) : std::nullopt;
        if (!endpoint)
            return std::nullopt;
        // Some desktops let the user amplify it beyond what is normal.
        const auto volume = double(pa_cvolume_max(&endpoint->volume)) / PA_VOLUME_NORM;
        return Output { std::min(volume, 1.0), endpoint->isMuted };
    }

    bool setVolume(double volume) override
    {
        const auto server = SoundServer::connect();
        auto endpoint = server ? defaultEndpoint(*server, Direction::Output) : std::nullopt;
        if (!endpoint)
            return false;
        // Rounded up, 30 % is read as 30 % again, and not as 29.999 %: who counts on from there in
        // whole ones would never get louder.
        pa_cvolume_scale(&endpoint->volume, pa_volume_t(std::ceil(volume * PA_VOLUME_NORM)));
        return server->setOutputVolume(endpoint->number, endpoint->volume);
    }

    bool setMuted(bool isMuted) override
    {
        const auto server = SoundServer::connect();
        const auto endpoint = server ? defaultEndpoint(*server, Direction::Output) : std::nullopt;
        return endpoint && server->setOutputMuted(endpoint->number, isMuted);
    }

    Disposable observeDefaults(Handler handler) override
    {
        const auto subscription
            = m_changes.subscribe([handler = std::move(handler)](const Change& change) {
                  handler(change.direction, change.device);
              });
        m_queue.sync([this] {
            if (m_observers++ == 0)
                listen();
        });
        return Disposable([this, subscription] {
            subscription.dispose();
            m_queue.post([this] {
                if (--m_observers > 0)
                    return;
                m_server.reset();
                m_last.reset();
            });
        });
    }

private:
    struct Change {
        Direction direction;
        std::optional<Device> device;
    };

    // All below belongs to the queue.

    void listen()
    {
        if (m_observers == 0 || m_server)
            return;
        m_server = SoundServer::connect([this] {
            m_queue.post([this] {
                m_server.reset();
                listen();
            });
        });
        if (!m_server) {
            constexpr auto pause = std::chrono::seconds(2);
            Log::debug("[AudioDevices] No sound server to listen to");
            m_queue.postAfter(pause, [this] { listen(); });
            return;
        }
        m_server->observe([this] { m_queue.post([this] { compare(); }); });
        compare();
    }

    void compare()
    {
        if (!m_server)
            return;
        const auto now = m_server->defaults();
        const auto before = std::exchange(m_last, now);
        if (!before)
            return;
        if (before->output != now.output)
            tell(Direction::Output);
        if (before->input != now.input)
            tell(Direction::Input);
    }

    void tell(Direction direction)
    {
        const auto endpoint = defaultEndpoint(*m_server, direction);
        m_changes.send({ direction,
            endpoint ? std::optional(Device { endpoint->number, endpoint->description, true })
                     : std::nullopt });
    }

    Subject<Change> m_changes;
    SerialQueue m_queue { "net.brenlow.Tevolta.audioDevices" };
    int m_observers = 0;
    std::unique_ptr<SoundServer> m_server;
    std::optional<SoundServer::Defaults> m_last;
};

}

AudioDevices& AudioDevices::real()
{
    static auto* devices = new ServerDevices;
    return *devices;
}
