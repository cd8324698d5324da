/*
 * Carries calls to the helper over a socket and matches the replies to them by number. resume()
 * must come before the first call: it puts the connecting on the serial queue, where later calls
 * line up behind it, while replies are read in a task of their own. Each call waits in a table
 * until its reply takes it out or end() fails it. Failures of connecting, sending and reading meet
 * in end(), which acts only once. The mutex guards the socket, the end, the counter and the table.
 */
#include "Core/IPC/HelperConnection.h"

#include "Platform/Base/Processes/MessageSocket.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/SerialQueue.h"
#include "Platform/Base/Queues/TaskRunner.h"
#include "Platform/Base/SystemError.h"
#include "Platform/Base/Values/Cbor.h"
#include "TevoltaHelper/Protocol/HelperService.h"
#include "TevoltaHelper/Protocol/PackedValues.h"
#include "TevoltaHelper/Protocol/RemoteHelper.h"

#include <chrono>
#include <optional>
#include <QHash>
#include <thread>

using namespace std::chrono_literals;

namespace {

// A helper that was just installed needs a moment before it listens.
constexpr auto connectingTime = 5s;
constexpr auto connectingPause = 100ms;

AppError linkError(const char* text) { return AppError("HelperConnection", -1, text); }

}

/// Lives until the last call has ended, also when the connection object has gone.
struct HelperConnection::State : std::enable_shared_from_this<State> {
    struct Call {
        RemoteHelper::ReplyReader reader;
        ErrorHandler onError;
    };

    explicit State(QString socketPath)
        : socketPath(std::move(socketPath))
    {
    }

    // Runs on the sending queue and blocks it until the greeting has come, so no call goes out to
    // a helper that hasn't been checked.
    void connect()
    {
        try {
            const auto socket = openSocket();
            // The counterpart of the helper's look at us.
            if (socket->peer().user != 0)
                throw linkError("The service doesn't run as root");
            {
                std::scoped_lock lock(mutex);
                // The connection may have been closed while openSocket() was waiting. The socket
                // is stored before the greeting is awaited, so that end() can shut it down from
                // then on.
                if (ended)
                    return;
                this->socket = socket;
            }
            if (socket->receive() != HelperService::greeting.toUtf8())
                throw linkError("The helper refused the connection");
            // Reading here would hold the sending queue for as long as the link lasts. The task
            // keeps its own share of the socket, since readReplies() takes only a reference.
            GlobalQueue::post([self = shared_from_this(), socket] { self->readReplies(*socket); });
        } catch (const std::exception&) {
            end(End::Invalidated, std::current_exception());
        }
    }

    std::shared_ptr<MessageSocket> openSocket()
    {
        const auto limit = std::chrono::steady_clock::now() + connectingTime;
        while (true) {
            try {
                return std::make_shared<MessageSocket>(MessageSocket::connectTo(socketPath));
            } catch (const SystemError& error) {
                // ENOENT means that the socket's file isn't there yet, ECONNREFUSED that nobody
                // listens on it. Other errors won't pass with time and end the attempt at once.
                // With 100 ms between tries, 5 s allow for about 50.
                const bool mayCome = error.code() == ENOENT || error.code() == ECONNREFUSED;
                if (!mayCome || std::chrono::steady_clock::now() > limit || isOver())
                    throw;
            }
            std::this_thread::sleep_for(connectingPause);
        }
    }

    void readReplies(MessageSocket& socket)
    {
        try {
            while (const auto message = socket.receive()) {
                // A reply is a list of the call's number and its values: call 3 goes out as [3,
                // selector, arguments] and comes back as [3, values].
                PackedValues reply(Cbor::parse(*message).list().value_or(Value::List()));
                const auto number = reply.take<qint64>();
                const auto values = reply.take<Value>().list();
                // A number that isn't in the table, such as that of a second reply to the same
                // call, is passed over.
                if (const auto call = take(number))
                    deliver(*call, values.value_or(Value::List()));
            }
            // An orderly close by the other side becomes an error too, so that waiting calls fail
            // in the same way as after a broken link.
            throw linkError("The helper ended the connection");
        } catch (const std::exception&) {
            end(End::Interrupted, std::current_exception());
        }
    }

    static void deliver(const Call& call, const Value::List& values)
    {
        try {
            call.reader(values);
        } catch (const AppError&) {
            // The call has already left the table, so end() won't reach it and it must hear of the
            // error here. Throwing on makes readReplies() end the whole link.
            call.onError(End::Interrupted, std::current_exception());
            throw;
        }
    }

    void send(const QString& selector, const Value::List& arguments, Call call)
    {
        qint64 number;
        {
            std::scoped_lock lock(mutex);
            if (ended) {
                // Goes through the queue, so that the handler doesn't run inside the caller's own
                // call.
                sending.post([onError = std::move(call.onError), how = *ended] {
                    onError(how, std::make_exception_ptr(linkError("The connection has ended")));
                });
                return;
            }
            // Entered before anything is sent; otherwise a quick reply or an early end could miss
            // the call.
            number = ++lastNumber;
            calls.insert(number, std::move(call));
        }
        // Behind the connecting, which holds the queue until the helper has greeted.
        sending.post([self = shared_from_this(), number, selector, arguments] {
            // When the link has ended meanwhile, end() has already failed this call along with the
            // others, so nothing is left to do.
            const auto socket = self->openedSocket();
            if (!socket)
                return;
            try {
                socket->send(Cbor::bytes(Value::list({ number, selector, arguments })));
            } catch (const std::exception&) {
                self->end(End::Interrupted, std::current_exception());
            }
        });
    }

    std::optional<Call> take(qint64 number)
    {
        std::scoped_lock lock(mutex);
        const auto call = calls.constFind(number);
        if (call == calls.constEnd())
            return std::nullopt;
        // Copied before the erasing, which makes the iterator invalid.
        const auto taken = *call;
        calls.erase(call);
        return taken;
    }

    std::shared_ptr<MessageSocket> openedSocket()
    {
        std::scoped_lock lock(mutex);
        return ended ? nullptr : socket;
    }

    bool isOver()
    {
        std::scoped_lock lock(mutex);
        return ended.has_value();
    }

    void end(End how, const std::exception_ptr& error)
    {
        QHash<qint64, Call> openCalls;
        {
            std::scoped_lock lock(mutex);
            // The first end wins: when invalidate() shuts the socket down and reading then fails,
            // the later Interrupted is dropped.
            if (ended)
                return;
            ended = how;
            // The calls are moved out so that the handlers run without the lock. One that asks for
            // remoteObject() would otherwise wait for this mutex forever.
            openCalls.swap(calls);
            if (socket)
                socket->shutdown();
        }
        // First, so that whoever tries again after a failure gets a new connection.
        if (onEnd)
            onEnd(how);
        for (const auto& call : openCalls)
            runTask([&] { call.onError(how, error); });
    }

    const QString socketPath;
    std::function<void(End)> onEnd;
    SerialQueue sending { "HelperConnection" };

    std::mutex mutex;
    std::shared_ptr<MessageSocket> socket;
    std::optional<End> ended;
    qint64 lastNumber = 0;
    QHash<qint64, Call> calls;
};

HelperConnection::HelperConnection(QString socketPath)
    : m_state(std::make_shared<State>(std::move(socketPath)))
{
}

HelperConnection::~HelperConnection() { invalidate(); }

void HelperConnection::resume(std::function<void(End)> onEnd)
{
    // Must be set before the connecting is posted, since that may fail and report its end right
    // away.
    m_state->onEnd = std::move(onEnd);
    m_state->sending.post([state = m_state] { state->connect(); });
}

std::shared_ptr<RootHelperProtocol> HelperConnection::remoteObject(ErrorHandler onError) const
{
    if (m_state->isOver())
        return nullptr;
    // The remote object shares the state and may outlive this connection; its calls then fail
    // through onError.
    return std::make_shared<RemoteHelper>(
        [state = m_state, onError = std::move(onError)](const QString& selector,
            const Value::List& arguments, RemoteHelper::ReplyReader reader) {
            state->send(selector, arguments, { std::move(reader), onError });
        });
}

void HelperConnection::invalidate()
{
    m_state->end(End::Invalidated, std::make_exception_ptr(linkError("The connection was closed")));
}
