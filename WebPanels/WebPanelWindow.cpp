#include "WebPanels/WebPanelWindow.h"

#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Windows/WebPanelMessage.h"
#include "Platform/Desktop/Windows/WindowPlaces.h"

#include <algorithm>
#include <cmath>
#include <QAction>
#include <QApplication>
#include <QCloseEvent>
#include <QGuiApplication>
#include <QInputMethodEvent>
#include <QScreen>
#include <QWebEnginePage>
#include <QWebEngineSettings>
#include <QWindow>

namespace {

/// As in browsers.
constexpr auto longestAnswer = std::chrono::seconds(5);
constexpr int titleHeight = 36;

int length(const Value& wanted, int usual, int longest)
{
    const auto number = wanted.number().value_or(usual);
    const auto isUsable = std::isfinite(number) && number > 0;
    return int(std::clamp<double>(isUsable ? number : usual, 1, longest));
}

/// So that no edge shows as wide as a title.
bool hidesAnotherPage(const QRect& place)
{
    constexpr int more = titleHeight - 1;
    const auto hidden = place.adjusted(-more, -more, more, more);
    return std::ranges::any_of(QApplication::topLevelWidgets(), [&](const QWidget* window) {
        return window->isVisible() && dynamic_cast<const WebPanelWindow*>(window)
            && hidden.contains(window->geometry());
    });
}

QRect place(const Value& options)
{
    const auto* screen = QGuiApplication::primaryScreen();
    const auto room = WindowPlaces::roomOn(*screen);
    QRect place(0, 0, length(options["width"], 800, room.width()),
        length(options["height"], 600, room.height()));
    const auto x = options["x"].number();
    const auto y = options["y"].number();
    if (x && y && std::isfinite(*x) && std::isfinite(*y)) {
        constexpr double farthest = 30000;
        const auto whole
            = [&](double number) { return int(std::clamp(number, -farthest, farthest)); };
        const auto bottom = screen->geometry().y() + screen->geometry().height();
        place.moveTopLeft(
            { screen->geometry().x() + whole(*x), bottom - whole(*y) - place.height() });
    } else {
        const auto available = screen->availableGeometry();
        place.moveCenter(available.center());
        // What was written in the first one would seem to be gone.
        while (hidesAnotherPage(place) && place.right() + titleHeight <= available.right()) {
            const bool hasRoomBelow = place.bottom() + titleHeight <= available.bottom();
            place.translate(titleHeight, hasRoomBelow ? titleHeight : 0);
        }
    }
    return place;
}

/// Input methods, as for Chinese, keep the keys and hand over text.
bool isTextOfInputMethod(const QEvent& event)
{
    if (event.type() != QEvent::InputMethod)
        return false;
    const auto& input = static_cast<const QInputMethodEvent&>(event);
    return !input.commitString().isEmpty() || !input.preeditString().isEmpty();
}

}

WebPanelWindow::WebPanelWindow(
    const Value& options, QWebEnginePage* page, std::function<void()> closed)
    : m_isClosable(options["isClosable"].boolean().value_or(true))
    , m_closed(std::move(closed))
{
    page->setParent(this);
    setPage(page);
    // The engine makes its part of the window with the first call. In an open window Qt would put
    // another one in its place, in front of a dialog that has come since.
    page->runJavaScript({});
    setWindowTitle(
        PlainText::windowTitle(options[WebPanelMessage::text].text().value_or(QString())));
    const bool isResizable = options["isResizable"].boolean().value_or(true);
    auto flags = Qt::Window | Qt::CustomizeWindowHint | Qt::WindowTitleHint;
    flags.setFlag(Qt::WindowCloseButtonHint, m_isClosable);
    flags.setFlag(Qt::WindowMaximizeButtonHint, isResizable);
    setWindowFlags(flags);
    const auto geometry = place(options);
    if (!isResizable)
        setFixedSize(geometry.size());
    setGeometry(geometry);
    m_answerTime.setSingleShot(true);
    connect(&m_answerTime, &QTimer::timeout, this, [this] { letPageCopy(false); });
    connect(page, &QWebEnginePage::windowCloseRequested, this, &QWidget::close);
    // The button that would ask the plugin to close it has gone, and nothing is left to be read.
    connect(page, &QWebEnginePage::renderProcessTerminated, this, [this] { setCrashed(true); });
    page->action(QWebEnginePage::Back)->setShortcuts(QKeySequence::Back);
    page->action(QWebEnginePage::Forward)->setShortcuts(QKeySequence::Forward);
    addActions({ page->action(QWebEnginePage::Back), page->action(QWebEnginePage::Forward) });
    // The engine's part of the window keeps clicks and keys to itself.
    qApp->installEventFilter(this);
}

void WebPanelWindow::leaveToUser()
{
    letUserClose();
    if (!m_isUsed)
        close();
}

void WebPanelWindow::letUserClose()
{
    m_isClosable = true;
    showCloseButton();
}

void WebPanelWindow::setCrashed(bool hasCrashed)
{
    if (std::exchange(m_hasCrashed, hasCrashed) != hasCrashed)
        showCloseButton();
}

void WebPanelWindow::showCloseButton()
{
    // The widget's own flags would take it from the screen.
    windowHandle()->setFlag(Qt::WindowCloseButtonHint, canUserClose());
}

void WebPanelWindow::closeEvent(QCloseEvent* event)
{
    // The keyboard asks for it also where there is no button.
    if (canUserClose())
        m_closed();
    event->setAccepted(canUserClose());
}

bool WebPanelWindow::eventFilter(QObject* receiver, QEvent* event)
{
    const auto type = event->type();
    const bool isAct = type == QEvent::MouseButtonPress || type == QEvent::MouseButtonRelease
        || type == QEvent::KeyPress || type == QEvent::TouchEnd || type == QEvent::Drop
        || isTextOfInputMethod(*event);
    const auto* widget = isAct ? qobject_cast<QWidget*>(receiver) : nullptr;
    if (widget && widget->window() == this) {
        m_isUsed = true;
        if (!m_answerTime.isActive())
            letPageCopy(true);
        m_answerTime.start(longestAnswer);
    }
    return false;
}

void WebPanelWindow::letPageCopy(bool isAllowed)
{
    // What is there already stays hidden from pages all the time.
    page()->settings()->setAttribute(QWebEngineSettings::JavascriptCanAccessClipboard, isAllowed);
}
