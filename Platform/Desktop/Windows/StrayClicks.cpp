/*
 * Two filters swallow mouse presses that the user can hardly have meant. One sits on a single
 * window and drops clicks until it has been in sight for a while. The other sits on the
 * application, remembers the last press that counted, and drops a quick repeat that would hit
 * something else or a button marked for one press. Both work on the QWindow, before the press
 * reaches a widget, and look up the widget beneath by themselves.
 */
#include "Platform/Desktop/Windows/StrayClicks.h"

#include <QApplication>
#include <QElapsedTimer>
#include <QMouseEvent>
#include <QPointer>
#include <QStyleHints>
#include <QWidget>
#include <QWindow>

namespace {

constexpr auto pressedOnceProperty = "isPressedOnce";

QWidget* widgetUnder(const QMouseEvent& press, const QWindow& window)
{
    auto* widget = QWidget::find(window.winId());
    auto* child = widget ? widget->childAt(press.position().toPoint()) : nullptr;
    return child ? child : widget;
}

class Filter : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject* watched, QEvent* event) override
    {
        switch (event->type()) {
        case QEvent::Show: m_timeInSight.invalidate(); return false;
        case QEvent::Expose:
            // Later exposures don't start the time again, unless the window has been shown anew.
            if (!m_timeInSight.isValid())
                m_timeInSight.start();
            return false;
        case QEvent::MouseButtonPress:
        case QEvent::MouseButtonDblClick:
            return isUnread()
                && !isForText(*static_cast<QMouseEvent*>(event), *static_cast<QWindow*>(watched));
        default: return false;
        }
    }

private:
    bool isUnread() const
    {
        // A window that hasn't been exposed yet counts as unread, too.
        return !m_timeInSight.isValid()
            || !m_timeInSight.hasExpired(StrayClicks::unreadTime.count());
    }

    /// It changes nothing, and what is typed next would go into another field.
    static bool isForText(const QMouseEvent& press, const QWindow& window)
    {
        const auto* widget = widgetUnder(press, window);
        return widget && widget->cursor().shape() == Qt::IBeamCursor;
    }

    QElapsedTimer m_timeInSight;
};

/// What a click hits.
class Target {
public:
    Target() = default;
    explicit Target(QWidget* widget)
        : m_widget(widget)
        , m_window(widget ? widget->window() : nullptr)
        , m_looks(widget ? looks(*widget) : QStringList())
    {
    }

    /// Some controls are made anew with each change that they cause.
    bool isSameAs(const Target& other) const
    {
        // A button that was rebuilt with the same class and text in the same window passes as the
        // old one.
        return m_widget == other.m_widget
            || (m_window == other.m_window && m_looks == other.m_looks);
    }

    bool isPressedOnce() const
    {
        return m_widget && m_widget->property(pressedOnceProperty).toBool();
    }

private:
    static QStringList looks(const QWidget& widget)
    {
        return { widget.metaObject()->className(), widget.property("text").toString() };
    }

    // These become null when the widget goes, so a deleted one is never touched.
    QPointer<QWidget> m_widget;
    QPointer<QWidget> m_window;
    QStringList m_looks;
};

class RepeatedClicks : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject* watched, QEvent* event) override
    {
        const bool isPress = event->type() == QEvent::MouseButtonPress
            || event->type() == QEvent::MouseButtonDblClick;
        // A filter on the application sees events for windows and for widgets; going by the window
        // judges a press before any widget has it.
        return isPress && watched->isWindowType()
            && isStray(*static_cast<QWindow*>(watched), *static_cast<QMouseEvent*>(event));
    }

private:
    bool isStray(const QWindow& window, const QMouseEvent& press)
    {
        const bool isRepeated = belongsToLast(press);
        const auto* menu = QApplication::activePopupWidget();
        // With a menu open the target is empty. If a click in the menu closes it, a quick second
        // one finds a real widget, differs, and is dropped.
        const auto target = menu ? Target() : Target(widgetUnder(press, window));
        // It isn't remembered: whoever goes on clicking means what is there now.
        if (isRepeated && !menu && (!target.isSameAs(m_target) || target.isPressedOnce()))
            return true;
        // Only presses that count move the time on. With an interval of 400 ms, after one at 0 a
        // stray one at 300 is dropped, and one at 500 counts as new.
        m_button = press.button();
        m_time = press.timestamp();
        m_place = press.globalPosition();
        // A click beside a menu only closes it, and the next one is the first that counts.
        if (menu && !menu->geometry().contains(m_place.toPoint()))
            m_button = Qt::NoButton;
        // In a run of clicks outside menus the first one's target stays the measure.
        if (!isRepeated || menu)
            m_target = target;
        return false;
    }

    bool belongsToLast(const QMouseEvent& press) const
    {
        const auto& hints = *QGuiApplication::styleHints();
        const auto way = press.globalPosition() - m_place;
        // The times are unsigned, so an earlier timestamp wraps to a huge difference and isn't
        // taken for a repeat.
        return press.button() == m_button
            && press.timestamp() - m_time < quint64(hints.mouseDoubleClickInterval())
            && way.manhattanLength() <= hints.mouseDoubleClickDistance();
    }

    Qt::MouseButton m_button = Qt::NoButton;
    quint64 m_time = 0;
    QPointF m_place;
    Target m_target;
};

}

void StrayClicks::ignore(QWindow& window) { window.installEventFilter(new Filter(&window)); }

void StrayClicks::ignoreRepeated() { qApp->installEventFilter(new RepeatedClicks(qApp)); }

void StrayClicks::pressOnce(QWidget& button) { button.setProperty(pressedOnceProperty, true); }
