/*
 * Turns PulseAudio's asynchronous calls into blocking ones. The library runs callbacks on a thread
 * of its own with the loop locked, so LoopLock guards whatever both sides touch. ask() starts an
 * operation under this lock, then waits without it until one of the take functions has filled the
 * Reply or the time is up. Methods that ask must not be called from a callback, since the thread
 * that brings the answer would wait for itself.
 */
#include "Platform/Desktop/Devices/SoundServer.h"

#include "Platform/Base/Bundle.h"
#include "Platform/Base/Queues/Answer.h"

#include <pulse/pulseaudio.h>

namespace {

// For each question by itself; connecting doesn't use it.
constexpr auto timeLimit = std::chrono::seconds(5);

/// Holds the thread of the connection still.
class LoopLock {
public:
    // Not for use in callbacks, which run on the loop's thread and hold the lock already.
    explicit LoopLock(pa_threaded_mainloop* loop)
        : m_loop(loop)
    {
        pa_threaded_mainloop_lock(loop);
    }
    ~LoopLock() { pa_threaded_mainloop_unlock(m_loop); }
    LoopLock(const LoopLock&) = delete;
    LoopLock& operator=(const LoopLock&) = delete;

private:
    pa_threaded_mainloop* m_loop;
};

/// What the server's answer is put into. The question may be given up before it comes.
template <class Result> struct Reply {
    Result result {};
    Answer<bool> isDone {};
};

bool isReal(const pa_sink_info& sink) { return qstrcmp(sink.name, "auto_null") != 0; }
/// What a loudspeaker plays can be recorded, too.
bool isReal(const pa_source_info& source) { return source.monitor_of_sink == PA_INVALID_INDEX; }

// Called once for each entry and once more at the end, without an entry: two devices give isLast
// as 0, 0, 1. A negative value reports a failure, so info may be read only while isLast is zero.
template <class Info> void takeEndpoint(pa_context*, const Info* info, int isLast, void* data)
{
    auto& reply = *static_cast<Reply<QList<SoundServer::Endpoint>>*>(data);
    if (isLast) {
        reply.isDone.give(isLast > 0);
    } else if (isReal(*info)) {
        reply.result.append({
            .number = info->index,
            .name = info->name,
            .description = QString::fromUtf8(info->description),
            .volume = info->volume,
            .isMuted = info->mute != 0,
        });
    }
}

void takeDefaults(pa_context*, const pa_server_info* info, void* data)
{
    auto& reply = *static_cast<Reply<SoundServer::Defaults>*>(data);
    if (info) {
        // The names are copied, since the server's information is valid only during the callback.
        reply.result = { info->default_sink_name, info->default_source_name };
        // Without a microphone the server names what the loudspeaker plays.
        if (reply.result.input.endsWith(".monitor"))
            reply.result.input.clear();
    }
    reply.isDone.give(info != nullptr);
}

// The result of such a Reply is never filled. Callers look only at whether ask() returns a value,
// and a refusal returns none.
void takeSuccess(pa_context*, int isSuccess, void* data)
{
    static_cast<Reply<int>*>(data)->isDone.give(isSuccess != 0);
}

}

// The library takes plain functions; as a nested struct these can still reach the private members.
struct SoundServer::Callbacks {
    static void stateChanged(pa_context* context, void* data)
    {
        auto& server = *static_cast<SoundServer*>(data);
        // A failure while connecting isn't reported here, because connect() tells it by returning
        // null. m_lost runs on the loop's thread.
        if (server.m_isReady && !PA_CONTEXT_IS_GOOD(pa_context_get_state(context)) && server.m_lost)
            server.m_lost();
        // Wakes the constructor, which waits for the next state.
        pa_threaded_mainloop_signal(server.m_loop, 0);
    }

    static void settingsChanged(pa_context*, pa_subscription_event_type_t, uint32_t, void* data)
    {
        static_cast<SoundServer*>(data)->m_changed();
    }
};

SoundServer::SoundServer(std::function<void()> lost)
    : m_loop(pa_threaded_mainloop_new())
    , m_context(pa_context_new(
          pa_threaded_mainloop_get_api(m_loop), Bundle::main().name().toUtf8().constData()))
    , m_lost(std::move(lost))
{
    // Set before the connection starts, so that no change of state is missed. The lock below keeps
    // the loop's thread from changing the state between the test and the wait, which releases the
    // lock while it sleeps.
    pa_context_set_state_callback(m_context, Callbacks::stateChanged, this);
    pa_threaded_mainloop_start(m_loop);
    const LoopLock lock(m_loop);
    if (pa_context_connect(m_context, nullptr, PA_CONTEXT_NOFLAGS, nullptr) != 0)
        return;
    // The library gives up by itself when the server doesn't answer.
    while (PA_CONTEXT_IS_GOOD(pa_context_get_state(m_context))
        && pa_context_get_state(m_context) != PA_CONTEXT_READY)
        pa_threaded_mainloop_wait(m_loop);
    m_isReady = pa_context_get_state(m_context) == PA_CONTEXT_READY;
}

std::unique_ptr<SoundServer> SoundServer::connect(std::function<void()> lost)
{
    std::unique_ptr<SoundServer> server(new SoundServer(std::move(lost)));
    // A server that didn't get ready is destroyed on return.
    return server->m_isReady ? std::move(server) : nullptr;
}

SoundServer::~SoundServer()
{
    {
        const LoopLock lock(m_loop);
        // Removed first, because disconnecting changes the state and would otherwise call m_lost.
        pa_context_set_state_callback(m_context, nullptr, nullptr);
        pa_context_disconnect(m_context);
        pa_context_unref(m_context);
    }
    // The lock must be free by now: stopping waits for the loop's thread, which may need the lock
    // to finish.
    pa_threaded_mainloop_stop(m_loop);
    pa_threaded_mainloop_free(m_loop);
}

template <class Result, class Start> std::optional<Result> SoundServer::ask(Start start)
{
    // Lives on this stack while the callback writes to it from another thread, so the function may
    // not return before the operation is over or cancelled.
    Reply<Result> reply;
    pa_operation* operation = nullptr;
    {
        // Held only to start the operation. Keeping it during the wait would hold up the thread
        // that delivers the answer.
        const LoopLock lock(m_loop);
        operation = start(&reply);
    }
    if (!operation)
        return std::nullopt;
    // False when the server reports a failure as well as when the time runs out.
    const bool isAnswered = reply.isDone.wait(timeLimit).value_or(false);
    const LoopLock lock(m_loop);
    // After that the answer is put nowhere.
    pa_operation_cancel(operation);
    pa_operation_unref(operation);
    return isAnswered ? std::optional(reply.result) : std::nullopt;
}

QList<SoundServer::Endpoint> SoundServer::endpoints(Direction direction)
{
    const auto start = [&](void* reply) {
        return direction == Direction::Output
            ? pa_context_get_sink_info_list(m_context, takeEndpoint<pa_sink_info>, reply)
            : pa_context_get_source_info_list(m_context, takeEndpoint<pa_source_info>, reply);
    };
    // An unanswered question looks the same as a server without devices.
    return ask<QList<Endpoint>>(start).value_or(QList<Endpoint>());
}

SoundServer::Defaults SoundServer::defaults()
{
    const auto start
        = [&](void* reply) { return pa_context_get_server_info(m_context, takeDefaults, reply); };
    return ask<Defaults>(start).value_or(Defaults());
}

bool SoundServer::setDefault(Direction direction, const QByteArray& name)
{
    const auto set = direction == Direction::Output ? pa_context_set_default_sink
                                                    : pa_context_set_default_source;
    return ask<int>([&](void* reply) {
        return set(m_context, name.constData(), takeSuccess, reply);
    }).has_value();
}

bool SoundServer::setOutputVolume(quint32 output, const pa_cvolume& volume)
{
    const auto start = [&](void* reply) {
        // Taking the volume by its address is fine, as the call writes it into the message before
        // it returns.
        return pa_context_set_sink_volume_by_index(m_context, output, &volume, takeSuccess, reply);
    };
    return ask<int>(start).has_value();
}

bool SoundServer::setOutputMuted(quint32 output, bool isMuted)
{
    const auto start = [&](void* reply) {
        return pa_context_set_sink_mute_by_index(m_context, output, isMuted, takeSuccess, reply);
    };
    return ask<int>(start).has_value();
}

// The handler runs on the loop's thread with the lock held, so it has to pass on any work that
// asks the server again.
void SoundServer::observe(std::function<void()> changed)
{
    {
        // Handler and callback are in place before the subscription, so the first event already
        // finds m_changed set.
        const LoopLock lock(m_loop);
        m_changed = std::move(changed);
        pa_context_set_subscribe_callback(m_context, Callbacks::settingsChanged, this);
    }
    ask<int>([&](void* reply) {
        // This mask covers the server's own settings, such as the default devices, but not the
        // volume of a single one.
        return pa_context_subscribe(m_context, PA_SUBSCRIPTION_MASK_SERVER, takeSuccess, reply);
    });
}
