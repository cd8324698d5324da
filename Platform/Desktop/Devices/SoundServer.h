#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <pulse/volume.h>
#include <QByteArray>
#include <QList>
#include <QString>

struct pa_context;
struct pa_threaded_mainloop;

/// A connection to the sound server. Each question waits for its answer, at most five seconds, and
/// none comes from a server that has gone.
class SoundServer {
public:
    enum class Direction { Output, Input };

    /// What sounds go through: a loudspeaker, a microphone.
    struct Endpoint {
        quint32 number = 0;
        QByteArray name {};
        QString description {};
        pa_cvolume volume {};
        bool isMuted = false;
    };
    struct Defaults {
        QByteArray output {};
        QByteArray input {};
    };

    /// Null when there is no server. `lost` runs when it goes later, on a thread of the connection;
    /// it may not end the connection itself.
    static std::unique_ptr<SoundServer> connect(std::function<void()> lost = {});
    ~SoundServer();
    SoundServer(const SoundServer&) = delete;
    SoundServer& operator=(const SoundServer&) = delete;

    /// Only real ones.
    QList<Endpoint> endpoints(Direction direction);
    Defaults defaults();
    bool setDefault(Direction direction, const QByteArray& name);
    bool setOutputVolume(quint32 output, const pa_cvolume& volume);
    bool setOutputMuted(quint32 output, bool isMuted);

    /// Runs whenever the server's settings change, on a thread of the connection.
    void observe(std::function<void()> changed);

private:
    struct Callbacks;
    explicit SoundServer(std::function<void()> lost);
    template <class Result, class Start> std::optional<Result> ask(Start start);

    pa_threaded_mainloop* m_loop;
    pa_context* m_context;
    std::function<void()> m_lost;
    std::function<void()> m_changed;
    bool m_isReady = false;
};
