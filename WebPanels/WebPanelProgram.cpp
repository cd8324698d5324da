#include "WebPanels/WebPanelProgram.h"

#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Values/Cbor.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/WebPanelMessage.h"
#include "WebPanels/WebPage.h"
#include "WebPanels/WebPanelWindow.h"

#include <QCoreApplication>
#include <QWindow>

using namespace std::chrono_literals;

namespace {

/// The program may have had to start.
constexpr auto longestStart = 20s;

}

WebPanelProgram::WebPanelProgram(FileDescriptor socket, QWebEngineProfile& profile)
    : m_socket(std::move(socket))
    , m_profile(profile)
{
    GlobalQueue::post([this] { receive(); });
}

WebPanelProgram::~WebPanelProgram() = default;

void WebPanelProgram::receive()
{
    Outcome<void>::of([this] {
        while (const auto message = m_socket.receive())
            MainQueue::post([this, message = Cbor::parse(*message)] { handle(message); });
    });
    MainQueue::post([this] {
        // A window that only its plugin may close would refuse the end.
        m_panels.clear();
        QCoreApplication::quit();
    });
}

void WebPanelProgram::handle(const Value& message)
{
    const auto number = message[WebPanelMessage::panel].integer().value_or(0);
    const auto kind = message[WebPanelMessage::kind].text();
    if (kind == WebPanelMessage::open) {
        open(number, message);
        return;
    }
    const auto panel = m_panels.find(number);
    // The user may have closed it meanwhile.
    if (panel == m_panels.end())
        return;
    const auto text = message[WebPanelMessage::text].text().value_or(QString());
    if (kind == WebPanelMessage::load || kind == WebPanelMessage::show)
        panel->second.window->setCrashed(false);
    if (kind == WebPanelMessage::load)
        panel->second.page->loadAddress(QUrl(text));
    else if (kind == WebPanelMessage::show)
        panel->second.page->showText(text);
    else if (kind == WebPanelMessage::evaluate)
        evaluate(number, message);
    else if (kind == WebPanelMessage::leave)
        panel->second.window->leaveToUser();
    else if (kind == WebPanelMessage::letUserClose)
        panel->second.window->letUserClose();
    else if (kind == WebPanelMessage::close)
        close(number);
}

void WebPanelProgram::open(qint64 number, const Value& options)
{
    auto* page = new WebPage(
        &m_profile, [this, number] { send(WebPanelMessage::loaded, number); },
        [this, number] { send(WebPanelMessage::written, number); });
    auto window = std::make_unique<WebPanelWindow>(options, page, [this, number] {
        send(WebPanelMessage::closed, number);
        // The window is still closing.
        MainQueue::post([this, number] { close(number); });
    });
    const UserRequest::Clock::duration requested(
        options[WebPanelMessage::requested].integer().value_or(0));
    // The application has seen that the user still waits, however long the plugin has worked.
    const auto inUse = DesktopWindows::shared().activeWindow().value_or(0);
    UserRequest::note(UserRequest::Clock::time_point(requested), quint32(inUse));
    DesktopWindows::open(*window, longestStart);
    // The page hears of its keys after this, and its first message may come before the window
    // manager has told anybody.
    QObject::connect(
        window->windowHandle(), &QWindow::activeChanged, window.get(),
        [this, number, inUse, &opened = *window] {
            const auto now = UserRequest::Clock::now();
            UserRequest::note(now, quint32(inUse));
            constexpr auto busyWindowManager = 3s;
            awaitKeys(number, opened, now + busyWindowManager);
        },
        Qt::SingleShotConnection);
    const auto id = qint64(window->winId());
    m_panels.emplace(number, Panel { page, std::move(window) });
    send(WebPanelMessage::opened, number, { { WebPanelMessage::window, id } });
}

void WebPanelProgram::awaitKeys(
    qint64 number, const WebPanelWindow& window, UserRequest::Clock::time_point latest)
{
    const auto inUse = DesktopWindows::shared().activeWindow().value_or(window.winId());
    if (inUse == window.winId()) {
        // The user has waited for the page until now, and what comes next belongs to it.
        UserRequest::renew();
        send(WebPanelMessage::hasKeys, number);
    } else if (UserRequest::Clock::now() < latest && window.isActiveWindow()) {
        MainQueue::postAfter(
            &window, 10ms, [this, number, &window, latest] { awaitKeys(number, window, latest); });
    }
}

void WebPanelProgram::evaluate(qint64 number, const Value& message)
{
    const auto script = message[WebPanelMessage::script];
    m_panels.at(number).page->evaluate(message[WebPanelMessage::text].text().value_or(QString()),
        [this, number, script](const Outcome<std::optional<QString>>& outcome) {
            Value::Dictionary answer { { WebPanelMessage::script, script } };
            if (outcome)
                answer.insert(WebPanelMessage::text, Value::orNull(outcome.value()));
            else
                answer.insert(WebPanelMessage::error, outcome.errorText());
            send(WebPanelMessage::result, number, answer);
        });
}

void WebPanelProgram::close(qint64 number)
{
    // Deleting the page answers its waiting scripts, for which the panel is gone by then.
    const auto panel = m_panels.extract(number);
}

void WebPanelProgram::send(const QString& kind, qint64 panel, Value::Dictionary more)
{
    more.insert(WebPanelMessage::kind, kind);
    more.insert(WebPanelMessage::panel, panel);
    more.insert(
        WebPanelMessage::requested, qint64(UserRequest::latest().time_since_epoch().count()));
    // The receiving thread notices when the application has gone.
    Outcome<void>::of([&] { m_socket.send(Cbor::bytes(more)); });
}
