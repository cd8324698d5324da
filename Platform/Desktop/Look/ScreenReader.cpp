#include "Platform/Desktop/Look/ScreenReader.h"

#include "Platform/Desktop/Look/AccessibleControls.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QFocusEvent>
#include <QLabel>
#include <QLineEdit>
#include <QTimer>

using namespace std::chrono_literals;

namespace {

/// A screen reader leaves out what lost the focus sooner.
constexpr auto timeToBeHeard = 200ms;

/// Whatever seems to get the focus is said.
template <class Item> void tellFocus(Item* item)
{
    QAccessibleEvent event(item, QAccessible::Focus);
    QAccessible::updateAccessibility(&event);
}

/// Completes what Qt tells when Tab comes to a field or a list.
class TabWatch : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject* watched, QEvent* event) override
    {
        if (event->type() != QEvent::FocusIn || !QAccessible::isActive())
            return false;
        const auto reason = static_cast<QFocusEvent*>(event)->reason();
        if (reason != Qt::TabFocusReason && reason != Qt::BacktabFocusReason)
            return false;
        if (auto* field = qobject_cast<QLineEdit*>(watched)) {
            selectLater(*field);
            return true;
        }
        if (auto* view = qobject_cast<QAbstractItemView*>(watched))
            sayCurrentRow(*view);
        return false;
    }

private:
    /// The field would select its text before Qt tells of the new focus. A screen reader would first
    /// say a text without its name, and nothing at all where there is nothing to select.
    static void selectLater(QLineEdit& field)
    {
        QFocusEvent withoutSelection(QEvent::FocusIn, Qt::OtherFocusReason);
        QCoreApplication::sendEvent(&field, &withoutSelection);
        QTimer::singleShot(0, &field, [&field] {
            if (field.hasFocus())
                field.selectAll();
        });
    }

    /// Delete and Return are about the current row, but Qt tells of the list alone, and only after
    /// this event.
    static void sayCurrentRow(QAbstractItemView& view)
    {
        QTimer::singleShot(0, &view, [&view] {
            if (view.hasFocus())
                sayRow(view, view.currentIndex());
        });
    }
};

class SearchMessageWatch : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject* watched, QEvent* event) override
    {
        if (event->type() == QEvent::Show && watched->property(searchMessageProperty).toBool())
            // It may get its text after this event.
            QTimer::singleShot(0, watched, [watched] { say(static_cast<QWidget&>(*watched)); });
        return false;
    }

private:
    static void say(QWidget& message)
    {
        auto* text = qobject_cast<QLabel*>(&message);
        if (!text)
            text = message.findChild<QLabel*>();
        auto* field = qobject_cast<QLineEdit*>(QApplication::focusWidget());
        if (!text || !text->isVisible() || !field)
            return;
        // A screen reader says only what has the keys.
        text->setFocusProxy(field);
        tellFocus(text);
    }
};

/// Exists for screen readers alone, and until they have asked for it.
QWidget* makeUnseen(QWidget& parent, QAccessible::Role role)
{
    auto* unseen = new QWidget(&parent);
    unseen->hide();
    unseen->setProperty(accessibleRoleProperty, role);
    QTimer::singleShot(10s, unseen, &QObject::deleteLater);
    return unseen;
}

/// What has the focus already is said only when this comes from elsewhere, and not at once. There
/// the news are said.
template <class Say> void comeFromElsewhere(QWidget& control, Say say, const QString& news = {})
{
    if (!QAccessible::isActive() || !control.hasFocus())
        return;
    // Inside the list, or its name would be said again.
    auto* list = qobject_cast<QAbstractItemView*>(&control);
    auto* surroundings = list ? list->viewport() : control.parentWidget();
    // Screen readers have no word for this kind.
    auto* elsewhere = makeUnseen(*surroundings, QAccessible::Indicator);
    elsewhere->setAccessibleName(news);
    elsewhere->setFocusProxy(&control);
    tellFocus(elsewhere);
    QTimer::singleShot(timeToBeHeard, &control, [&control, say] {
        if (control.hasFocus())
            say();
    });
}

/// A window that opens without the keys says nothing by itself, although it may hold a question.
class WindowWatch : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject* watched, QEvent* event) override
    {
        auto* window = event->type() == QEvent::Show ? qobject_cast<QWidget*>(watched) : nullptr;
        if (window && window->testAttribute(Qt::WA_ShowWithoutActivating)
            && (window->windowType() == Qt::Window || window->windowType() == Qt::Dialog))
            QTimer::singleShot(0, window, [window] { say(*window); });
        return false;
    }

private:
    /// News are said at once, and before them the window in which they appear.
    static void say(QWidget& window)
    {
        if (!QAccessible::isActive())
            return;
        auto* news = makeUnseen(window, QAccessible::Notification);
        news->setAccessibleName(window.windowTitle());
        QAccessibleEvent event(news, QAccessible::ObjectShow);
        QAccessible::updateAccessibility(&event);
    }
};

}

void sayRow(QAbstractItemView& view, const QModelIndex& row)
{
    if (!QAccessible::isActive() || !row.isValid())
        return;
    view.scrollTo(row);
    const auto place = view.viewport()->mapToGlobal(view.visualRect(row).center());
    auto* list = QAccessible::queryAccessibleInterface(&view);
    if (auto* item = list->childAt(place.x(), place.y()))
        tellFocus(item);
}

QuietChange::QuietChange()
    : m_listener(QAccessible::installUpdateHandler([](QAccessibleEvent*) {}))
{
}

QuietChange::~QuietChange() { QAccessible::installUpdateHandler(m_listener); }

void sayChangedRow(QAbstractItemView& view, const QModelIndex& row, const QString& news)
{
    if (row != view.currentIndex())
        return;
    const auto say = [&view, row = QPersistentModelIndex(row)] {
        if (row == view.currentIndex())
            sayRow(view, row);
    };
    comeFromElsewhere(view, say, news);
}

void sayChangedControl(QWidget& control)
{
    comeFromElsewhere(control, [&control] { tellFocus(&control); });
}

void assistScreenReaders()
{
    qApp->installEventFilter(new TabWatch(qApp));
    qApp->installEventFilter(new WindowWatch(qApp));
    qApp->installEventFilter(new SearchMessageWatch(qApp));
}
