/*
 * Shows web panels in a helper process and talks to it in CBOR messages over a socket pair.
 * Opening a panel finds or starts the process for its storage, registers the callbacks under a
 * number and sends the options; replies are read on a background thread, then handled on the main
 * thread, where they are matched by that number. The panel objects share ownership of the
 * connection, so dropping the last one shuts the socket down. The callbacks may open or drop
 * panels themselves, so entries leave the maps before their last callbacks run.
 */
#include "Platform/Desktop/Windows/WebPanels.h"

#include "Platform/Base/Bundle.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Processes/ChildProcess.h"
#include "Platform/Base/Processes/MessageSocket.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Queues/SerialQueue.h"
#include "Platform/Base/SystemError.h"
#include "Platform/Base/Values/Cbor.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/UserRequest.h"
#include "Platform/Desktop/Windows/WebPanelMessage.h"

#include <algorithm>
#include <map>
#include <QUrl>
#include <sys/socket.h>

namespace {

QString programPath() { return Bundle::main().helperPrograms() + "/web-panels"; }

using Done = WebPanels::Panel::Done;

/// What waits for one panel.
struct Waiting {
    // The window stays 0 until the panel has reported that it is open. Each script's callback is
    // taken out of the map, or goes with the whole entry, when it is called, which keeps it to one
    // call.
    WebPanels::Events events;
    std::map<qint64, Done> scripts = {};
    DesktopWindows::WindowId window = 0;
};

/// The program with the panels of one plugin, and the connection to it. It ends when the connection
/// does.
class Program : public std::enable_shared_from_this<Program> {
public:
    static std::shared_ptr<Program> start(const QString& storage)
    {
        int ends[2];
        if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
            throw SystemError();
        // Both ends get an owner before the process starts, so they are closed if that throws. The
        // second is moved into the child as its input: a copy kept open here would hide the
        // child's end from the receiving loop.
        auto program = std::make_shared<Program>(FileDescriptor(ends[0]));
        FileDescriptor other(ends[1]);
        ChildProcess::start({ .program = programPath(),
                                .arguments = { storage },
                                .capturesOutput = false,
                                .input = std::move(other) },
            [](const ChildProcess::Result& result) {
                Log::debug("[WebPanels] The program has ended with ", result.exitCode);
            });
        // The loop blocks, so it holds the socket but only a weak reference to the program. With a
        // strong one the destructor, which is what ends the loop, would never run.
        GlobalQueue::post([socket = program->m_socket, weak = std::weak_ptr(program)] {
            receive(*socket, weak);
        });
        return program;
    }

    explicit Program(FileDescriptor socket)
        : m_socket(std::make_shared<MessageSocket>(std::move(socket)))
    {
    }
    // Wakes the receiving loop, which still shares the socket. A message that is queued behind
    // this fails to go out, and that is ignored.
    ~Program() { m_socket->shutdown(); }

    bool hasEnded() const { return m_hasEnded; }
    bool hasPanels() const { return !m_panels.empty(); }

    qint64 add(WebPanels::Events events)
    {
        // Panels and scripts draw from one counter that starts at 1 and never goes back: a first
        // panel gets 1, its script 2, the next panel 3. So a late message finds no wrong entry,
        // and 0, which stands for a missing number, matches none.
        m_panels.emplace(++m_lastNumber, Waiting { std::move(events) });
        return m_lastNumber;
    }

    /// Nobody waits for its end any more but the scripts.
    void remove(qint64 panel)
    {
        send(WebPanelMessage::close, panel);
        // Empty when the panel has closed before; then its scripts have already had their answer.
        if (auto waiting = m_panels.extract(panel)) {
            DesktopWindows::noteClosing(waiting.mapped().window);
            failScripts(waiting.mapped());
        }
    }

    void evaluate(qint64 panel, const QString& script, Done done)
    {
        const auto waiting = m_panels.find(panel);
        if (waiting == m_panels.end()) {
            done(closedFailure());
            return;
        }
        const auto number = ++m_lastNumber;
        // Registered before sending, so that the result finds it.
        waiting->second.scripts.emplace(number, std::move(done));
        send(WebPanelMessage::evaluate, panel, script, { { WebPanelMessage::script, number } });
    }

    void send(
        const QString& kind, qint64 panel, const QString& text = {}, Value::Dictionary more = {})
    {
        // The queue is serial, which keeps a load behind the open that it belongs to. The job
        // holds the socket and finished bytes, not this object, which may be gone by then.
        more.insert(WebPanelMessage::kind, kind);
        more.insert(WebPanelMessage::panel, panel);
        more.insert(WebPanelMessage::text, text);
        // A program that is starting or hangs takes no long page, and all our windows would wait.
        m_sending.post([socket = m_socket, message = Cbor::bytes(more)] {
            // The receiving thread notices when the program has gone.
            Outcome<void>::of([&] { socket->send(message); });
        });
    }

private:
    static void receive(MessageSocket& socket, const std::weak_ptr<Program>& weak)
    {
        const auto onMain = [weak](std::function<void(Program&)> act) {
            // The locked pointer also keeps the program alive during the call, when a callback may
            // drop its last panel.
            MainQueue::post([weak, act = std::move(act)] {
                if (const auto program = weak.lock())
                    act(*program);
            });
        };
        const auto outcome = Outcome<void>::of([&] {
            while (const auto message = socket.receive()) {
                onMain([message = Cbor::parse(*message)](
                           Program& program) { program.handle(message); });
            }
        });
        if (!outcome)
            Log::warning("[WebPanels] ", outcome.errorText());
        // Reached after a regular end as well as after an error, so that in both cases the
        // remaining panels are told.
        onMain([](Program& program) { program.end(); });
    }

    void handle(const Value& message)
    {
        // What a plugin opens next may be its answer to a click in the page.
        const UserRequest::Clock::time_point requested(UserRequest::Clock::duration(
            message[WebPanelMessage::requested].integer().value_or(0)));
        // Taken even when the panel has gone or the kind has no branch below. A time that is
        // missing counts as 0, and an older one never replaces a newer.
        if (requested > UserRequest::latest())
            UserRequest::note(requested);
        const auto number = message[WebPanelMessage::panel].integer().value_or(0);
        const auto panel = m_panels.find(number);
        if (panel == m_panels.end())
            return;
        // A copy: the panel may go while it hears of this.
        const auto events = panel->second.events;
        const auto kind = message[WebPanelMessage::kind].text();
        if (kind == WebPanelMessage::opened) {
            panel->second.window
                = DesktopWindows::WindowId(message[WebPanelMessage::window].integer().value_or(0));
            events.opened();
        } else if (kind == WebPanelMessage::loaded)
            events.loaded();
        else if (kind == WebPanelMessage::written)
            events.written();
        else if (kind == WebPanelMessage::closed)
            close(number);
        else if (kind == WebPanelMessage::result)
            giveResult(panel->second, message);
    }

    static void giveResult(Waiting& panel, const Value& message)
    {
        // Extracted first, as the callback may drop the panel and with it this entry. After that
        // nothing here touches the panel.
        const auto script
            = panel.scripts.extract(message[WebPanelMessage::script].integer().value_or(0));
        if (!script)
            return;
        if (const auto error = message[WebPanelMessage::error].text())
            script.mapped()(
                Outcome<std::optional<QString>>::failure(AppError("WebPanels", 0, *error)));
        else
            script.mapped()(message[WebPanelMessage::text].text());
    }

    // The number must be in the map. As the entry is out before the callbacks run, a panel object
    // deleted in one of them finds nothing left to remove, and a new script fails at once.
    void close(qint64 number)
    {
        auto panel = m_panels.extract(number);
        DesktopWindows::noteClosing(panel.mapped().window);
        panel.mapped().events.closed();
        failScripts(panel.mapped());
    }

    void end()
    {
        // Set before the callbacks, so that a panel opened in one of them gets a new process. The
        // loop starts over at the first entry each time because they may remove others.
        m_hasEnded = true;
        while (!m_panels.empty())
            close(m_panels.begin()->first);
    }

    static Outcome<std::optional<QString>> closedFailure()
    {
        return Outcome<std::optional<QString>>::failure(
            AppError("WebPanels", 0, "The web page has been closed"));
    }
    static void failScripts(const Waiting& panel)
    {
        for (const auto& [number, done] : panel.scripts)
            done(closedFailure());
    }

    // Shared with the receiving loop and the queued messages, which can outlive this object.
    const std::shared_ptr<MessageSocket> m_socket;
    SerialQueue m_sending { "WebPanels" };
    std::map<qint64, Waiting> m_panels;
    qint64 m_lastNumber = 0;
    bool m_hasEnded = false;
};

class RemotePanel : public WebPanels::Panel {
public:
    RemotePanel(std::shared_ptr<Program> program, qint64 number)
        : m_program(std::move(program))
        , m_number(number)
    {
    }
    ~RemotePanel() override { m_program->remove(m_number); }

    void load(const QString& url) override
    {
        m_program->send(WebPanelMessage::load, m_number, url);
    }
    void show(const QString& html) override
    {
        m_program->send(WebPanelMessage::show, m_number, html);
    }
    void evaluate(const QString& script, Done done) override
    {
        m_program->evaluate(m_number, script, std::move(done));
    }
    void leaveToUser() override { m_program->send(WebPanelMessage::leave, m_number); }
    void letUserClose() override { m_program->send(WebPanelMessage::letUserClose, m_number); }

private:
    const std::shared_ptr<Program> m_program;
    const qint64 m_number;
};

class ProgramPanels : public WebPanels {
public:
    std::unique_ptr<Panel> open(const Options& options, Events events) override
    {
        auto& running = m_programs[options.storage];
        auto program = running.lock();
        // Panel objects may still hold a program whose process has gone, so a live pointer alone
        // isn't enough. If the start throws, the entry stays empty and the next call tries again.
        if (!program || program->hasEnded()) {
            program = Program::start(options.storage);
            running = program;
        }
        // Added before the message goes out, so that each reply finds its callbacks.
        const auto number = program->add(std::move(events));
        const qint64 requested
            = UserRequest::isAwaited() ? UserRequest::latest().time_since_epoch().count() : 0;
        program->send(WebPanelMessage::open, number, options.title,
            { { "width", options.width }, { "height", options.height },
                { "x", Value::orNull(options.x) }, { "y", Value::orNull(options.y) },
                { "isResizable", options.isResizable }, { "isClosable", options.isClosable },
                { WebPanelMessage::requested, requested } });
        auto panel = std::make_unique<RemotePanel>(program, number);
        // Text without a scheme, such as "page.html", is no address; then the HTML is shown if
        // there is some.
        if (options.url && isAddress(*options.url))
            panel->load(*options.url);
        else if (options.html)
            panel->show(*options.html);
        return panel;
    }

    bool isAnyOpen() const override
    {
        // Asks for registered panels: one that its user has closed no longer counts, though its
        // object may still keep the program.
        return std::ranges::any_of(m_programs, [](const auto& entry) {
            const auto program = entry.second.lock();
            return program && program->hasPanels();
        });
    }

private:
    /// By their storage. The engine holds its files until it ends, also when their plugin has gone.
    std::map<QString, std::weak_ptr<Program>> m_programs;
};

}

WebPanels& WebPanels::real()
{
    // Never deleted, so it also outlasts the destruction of static objects at exit.
    static auto* panels = new ProgramPanels;
    return *panels;
}

bool WebPanels::isProgram(const QString& executable) { return executable == programPath(); }

bool WebPanels::isAddress(const QString& text)
{
    const QUrl url(text);
    return url.isValid() && !url.scheme().isEmpty();
}
