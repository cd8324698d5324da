#include "TevoltaHelper/Service/RootHelper.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/HiddenItem.h"
#include "Platform/Base/Files/SystemFolders.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Values/Cbor.h"
#include "TevoltaHelper/Protocol/HelperOperations.h"
#include "TevoltaHelper/Protocol/HelperService.h"
#include "TevoltaHelper/Service/ClientCheck.h"

#include <chrono>
#include <thread>

namespace {

using Connection = std::shared_ptr<MessageSocket>;

struct Call {
    explicit Call(const QByteArray& message)
    {
        PackedValues call(Cbor::parse(message).list().value_or(Value::List()));
        number = call.take<qint64>();
        selector = call.take<QString>();
        const auto list = call.take<Value>().list();
        call.finish();
        if (!list)
            throw AppError("RootHelper", -1, "A call without arguments");
        arguments = *list;
    }

    /// Whole folders may take hours.
    bool isLong() const
    {
        using Helper = RootHelperProtocol;
        return selector == HelperOperations::selector<&Helper::copyItemAtPath>()
            || selector == HelperOperations::selector<&Helper::copyItemsAtPaths>()
            || selector == HelperOperations::selector<&Helper::moveItemsAtPaths>()
            || selector == HelperOperations::selector<&Helper::removeItemAtPath>();
    }

    qint64 number;
    QString selector;
    Value::List arguments;
};

void perform(RootHelper& helper, const Connection& connection, const Call& call)
{
    HelperOperations::perform(helper, call.selector, call.arguments,
        [connection, number = call.number](const Value::List& values) {
            try {
                connection->send(Cbor::bytes(Value::list({ number, values })));
            } catch (const AppError&) {
                // The client has left and waits for nothing any more.
            }
        });
}

void serve(RootHelper& helper, const Connection& connection, const ClientCheck& client)
{
    try {
        const auto check = [&](const auto& sender) { client.checkSender(sender); };
        while (const auto message = connection->receive(check)) {
            const Call call(*message);
            if (!call.isLong()) {
                perform(helper, connection, call);
                continue;
            }
            // Nothing waits for them, not even each other: the disk may have stopped answering.
            GlobalQueue::post([&helper, connection, call] {
                try {
                    perform(helper, connection, call);
                } catch (const AppError&) {
                    // It makes no sense, and whoever waits for the reply has to hear of it.
                    connection->shutdown();
                    throw;
                }
            });
        }
        Log::info("[RootHelper] Connection invalidated");
    } catch (const std::exception& error) {
        Log::info("[RootHelper] Connection interrupted");
        Log::debug("[RootHelper] ", error);
    }
    // Replies that are still to come hold the socket, so closing it has to be said.
    connection->shutdown();
}

}

void RootHelper::run()
{
    Log::info("[RootHelper] Starting service, uid=", getuid(), ", euid=", geteuid());
    const auto notes = SystemFolders::copyNotes();
    Files::makeFolder(notes, 0700);
    HiddenItem::keepNotesIn(notes);
    const MessageListener listener(HelperService::socketPath());
    while (true) {
        try {
            acceptConnection(std::make_shared<MessageSocket>(listener.accept()));
        } catch (const AppError& error) {
            // Out of files or memory, or the client left at once. The next one finds us again.
            Log::error("[RootHelper] Connection failed: ", error);
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
        }
    }
}

void RootHelper::acceptConnection(std::shared_ptr<MessageSocket> connection)
{
    auto accepted = ClientCheck::accept(*connection);
    if (!accepted)
        return;
    connection->send(HelperService::greeting.toUtf8());
    // This process lives long, and a disk may be back.
    HiddenItem::tidyLeft();
    const auto client = std::make_shared<ClientCheck>(std::move(*accepted));
    // Connections are served side by side.
    GlobalQueue::post([this, connection, client] { serve(*this, connection, *client); });
}

void RootHelper::listenerEndpoint(Reply<QString> reply) { reply(HelperService::socketPath()); }
