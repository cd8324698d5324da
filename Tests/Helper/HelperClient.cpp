#include "Core/Actions/ScriptExecutor.h"
#include "Core/IPC/HelperVersion.h"
#include "Core/IPC/XPCConnectionManager.h"
#include "Platform/Base/Files/SystemFolders.h"
#include "Platform/Base/Processes/Administrator.h"
#include "Platform/Base/Processes/MessageSocket.h"
#include "Platform/Base/Values/Cbor.h"
#include "Platform/Base/Values/Json.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Tests/Support/Substitute.h"
#include "TevoltaHelper/Protocol/HelperOperations.h"
#include "TevoltaHelper/Protocol/HelperService.h"

#include <atomic>
#include <cstdio>
#include <QCoreApplication>
#include <thread>
#include <unistd.h>

// Stands in the application's place and sends the calls of its command line to the helper, each a
// JSON list of the selector and the arguments. "{"bytes": N}" is an argument of N bytes. Each
// answer is a line {"call": index, "reply": […]} or {"call": index, "error": text}. The argument
// "then" waits for everything before it. {"script": text} runs a menu item's script as root.
//
// With the first argument "--trick" it tries to be served in a way that is none of its business,
// and prints each message that the helper sends as {"message": …}.

namespace {

/// Passes the question on to the test, which plays the administrator.
class AskingAdministrator : public Administrator {
public:
    Answer run(const QString& program, const QStringList&) override
    {
        auto socket = MessageSocket::connectTo(SystemFolders::runtime() + "/administrator.sock");
        socket.send(Cbor::bytes(program));
        const auto answer = Cbor::parse(socket.receive().value());
        return { Answer::Kind(answer["kind"].integer().value()),
            int(answer["exitCode"].integer().value()), answer["errors"].text().value() };
    }
};

void print(const Value& line)
{
    const auto text = Json::text(line).toUtf8() + '\n';
    std::fwrite(text.constData(), 1, size_t(text.size()), stdout);
    std::fflush(stdout);
}

class PrintedAlerts : public AlertPresenter {
public:
    int ask(const Alert& alert) override
    {
        print(Value::dictionary({ { "alert", alert.message }, { "detail", alert.detail } }));
        return alert.dismissingButton.value_or(0);
    }
};

Value argument(const Value& value)
{
    const auto count = value["bytes"].integer();
    return count ? Value(QByteArray(*count, 'x')) : value;
}

/// Bytes are no JSON; their number tells enough.
Value printable(const Value& value)
{
    const auto bytes = value.bytes();
    return bytes ? Value::dictionary({ { "bytes", bytes->size() } }) : value;
}

QByteArray existenceCall()
{
    return Cbor::bytes(Value::list({ 1, "fileExistsAtPath:reply:", Value::list({ "/" }) }));
}

/// Waits for a helper that was started just now.
MessageSocket connectToHelper()
{
    while (true) {
        try {
            return MessageSocket::connectTo(HelperService::socketPath());
        } catch (const AppError&) {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
        }
    }
}

/// Prints what the helper says, until it closes the connection.
void printMessages(MessageSocket& socket)
{
    try {
        while (const auto message = socket.receive())
            print(Value::dictionary({ { "message", QString::fromLatin1(message->toHex()) } }));
    } catch (const AppError&) {
        // It closed while something was still on its way.
    }
}

/// Hands the connection to a second process, which sends the request.
void sendFromAnotherProcess()
{
    auto socket = connectToHelper();
    socket.receive();
    if (::fork() == 0) {
        socket.send(existenceCall());
        ::_exit(0);
    }
    printMessages(socket);
}

/// Sends a request and turns into the genuine application before the helper looks.
void sendBeforeExec(const QByteArray& application)
{
    // The socket gets the lowest free number, which outlives the exec as a copy.
    const int next = ::dup(STDIN_FILENO);
    ::close(next);
    auto socket = connectToHelper();
    socket.send(existenceCall());
    const auto inherited = QByteArray::number(::dup(next));
    ::execl(application.constData(), application.constData(), "--trick", "listen",
        inherited.constData(), nullptr);
}

/// Answers in the helper's place.
void playHelper()
{
    const MessageListener listener(HelperService::socketPath());
    print("listening");
    auto socket = listener.accept();
    try {
        socket.send(HelperService::greeting.toUtf8());
    } catch (const AppError&) {
        // The application has left already.
    }
    printMessages(socket);
}

void playTrick(const QStringList& arguments)
{
    const auto& trick = arguments.at(2);
    if (trick == "another process")
        sendFromAnotherProcess();
    else if (trick == "exec")
        sendBeforeExec(arguments.at(3).toUtf8());
    else if (trick == "helper")
        playHelper();
    else if (trick == "wait") {
        auto socket = connectToHelper();
        printMessages(socket);
    } else if (trick == "status") {
        print(HelperVersion::servesThisProgram());
    } else if (trick == "listen") {
        MessageSocket socket(FileDescriptor(arguments.at(3).toInt()));
        printMessages(socket);
    }
}

class Calls {
public:
    void start(int index, const Value::List& call)
    {
        ++m_open;
        const auto fail = [this, index](const std::exception_ptr& error) {
            print(Value::dictionary(
                { { "call", index }, { "error", error ? errorText(error) : "no helper" } }));
            end();
        };
        XPCConnectionManager::shared().getHelperProxy(fail,
            [this, index, call, fail](const Outcome<std::shared_ptr<RootHelperProtocol>>& proxy) {
                if (!proxy || !proxy.value())
                    return fail(proxy.error());
                Value::List arguments;
                for (const auto& value : call.mid(1))
                    arguments.append(argument(value));
                HelperOperations::perform(*proxy.value(), call.first().text().value(), arguments,
                    [this, index](const Value::List& values) {
                        Value::List reply;
                        for (const auto& value : values)
                            reply.append(printable(value));
                        print(Value::dictionary({ { "call", index }, { "reply", reply } }));
                        end();
                    });
            });
    }

    void startScript(int index, const QString& content)
    {
        ++m_open;
        const auto runAsRoot = [](const QString& path, const auto& folder,
                                   const QStringList& arguments, bool, auto completion) {
            return XPCScriptExecutor::shared().execute(
                path, folder, arguments, std::nullopt, "root", completion);
        };
        ScriptExecutor::runCustomScript({ .type = {}, .content = content, .environment = {} }, "/",
            {}, runAsRoot, [this, index](qint64 status, const std::optional<QString>& output) {
                print(Value::dictionary({ { "call", index },
                    { "reply", Value::list({ status, Value::orNull(output) }) } }));
                end();
            });
    }

    void wait()
    {
        while (const auto open = m_open.load())
            m_open.wait(open);
    }

private:
    void end()
    {
        --m_open;
        m_open.notify_all();
    }

    std::atomic<int> m_open = 0;
};

}

int main(int argc, char** argv)
{
    QCoreApplication application(argc, argv);
    if (argc > 2 && application.arguments().at(1) == "--trick") {
        playTrick(application.arguments());
        return 0;
    }
    AskingAdministrator administrator;
    const Substitute<Administrator> administrators(administrator);
    PrintedAlerts alerts;
    const Substitute<AlertPresenter> presenters(alerts);

    std::thread calling([&] {
        Calls calls;
        const auto arguments = application.arguments();
        for (int index = 1; index < arguments.size(); ++index) {
            if (arguments[index] == "then") {
                calls.wait();
                continue;
            }
            const auto call = Json::parse(arguments[index]);
            if (const auto script = call["script"].text())
                calls.startScript(index - 1, *script);
            else
                calls.start(index - 1, call.list().value());
        }
        calls.wait();
        QMetaObject::invokeMethod(&application, &QCoreApplication::quit, Qt::QueuedConnection);
    });
    application.exec();
    calling.join();
    // Without destructors: queues may still be at work.
    std::fflush(stdout);
    ::_exit(0);
}
