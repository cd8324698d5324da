#include "Platform/Desktop/Look/AccessibleControls.h"

#include "Platform/Desktop/Look/AccessibleField.h"

#include <algorithm>
#include <QAbstractItemView>
#include <QAccessibleWidget>
#include <QActionGroup>
#include <QApplication>
#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QFocusEvent>
#include <QLabel>
#include <QLineEdit>
#include <QRegularExpression>
#include <QScrollArea>
#include <QStackedWidget>
#include <QTimer>
#include <QToolButton>

using namespace std::chrono_literals;

namespace {

/// A screen reader leaves out what lost the focus sooner.
constexpr auto timeToBeHeard = 200ms;

const QAction* actionOf(const QAbstractButton& button)
{
    const auto* toolButton = qobject_cast<const QToolButton*>(&button);
    return toolButton ? toolButton->defaultAction() : nullptr;
}

/// Also while it is still taking over its action, and Qt already asks for the first time.
bool isCheckable(const QAbstractButton& button)
{
    const auto* action = actionOf(button);
    return button.isCheckable() || (action && action->isCheckable());
}

/// Choosing it takes the choice from another one, as with the tabs of a window.
bool isOneOfSeveral(const QAbstractButton& button)
{
    const auto* action = actionOf(button);
    return button.autoExclusive() || (button.group() && button.group()->exclusive())
        || (action && action->actionGroup() && action->actionGroup()->isExclusive());
}

class AccessibleToggle : public QAccessibleWidget {
public:
    explicit AccessibleToggle(QAbstractButton* button)
        : QAccessibleWidget(button, QAccessible::CheckBox)
    {
    }

    QAccessible::Role role() const override
    {
        return isOneOfSeveral(button()) ? QAccessible::RadioButton : QAccessible::CheckBox;
    }

    QString text(QAccessible::Text kind) const override
    {
        const auto text = QAccessibleWidget::text(kind);
        // The tool tip of a button with an action only repeats its title.
        if (kind == QAccessible::Description && text == this->text(QAccessible::Name))
            return {};
        if (kind != QAccessible::Name || !text.isEmpty())
            return text;
        // Without the mark of the shortcut.
        static const QRegularExpression mark("&(.)");
        return button().text().replace(mark, "\\1");
    }

    QAccessible::State state() const override
    {
        auto state = QAccessibleWidget::state();
        const auto* box = qobject_cast<QCheckBox*>(&button());
        state.checkable = true;
        state.checked = button().isChecked();
        state.checkStateMixed = box && box->checkState() == Qt::PartiallyChecked;
        return state;
    }

    QStringList actionNames() const override
    {
        return QStringList { toggleAction() } + QAccessibleWidget::actionNames();
    }

    void doAction(const QString& name) override
    {
        if (name == toggleAction())
            button().click();
        else
            QAccessibleWidget::doAction(name);
    }

private:
    QAbstractButton& button() const { return *static_cast<QAbstractButton*>(object()); }
};

/// Qt calls it like the chosen entry, and leaves its own name out.
class AccessibleChoices : public QAccessibleWidget {
public:
    explicit AccessibleChoices(QComboBox* box)
        : QAccessibleWidget(box, QAccessible::ComboBox)
    {
    }

    QString text(QAccessible::Text kind) const override
    {
        return kind == QAccessible::Name || kind == QAccessible::Value
            ? box().currentText()
            : QAccessibleWidget::text(kind);
    }

    QList<std::pair<QAccessibleInterface*, QAccessible::Relation>> relations(
        QAccessible::Relation match) const override
    {
        auto relations = QAccessibleWidget::relations(match);
        const auto hasLabel = std::ranges::any_of(
            relations, [](const auto& relation) { return relation.second == QAccessible::Label; });
        if (match & QAccessible::Label && !hasLabel && !box().accessibleName().isEmpty())
            relations.append(
                { QAccessible::queryAccessibleInterface(label()), QAccessible::Label });
        return relations;
    }

    int childCount() const override { return 1; }
    QAccessibleInterface* child(int index) const override
    {
        return index == 0 ? QAccessible::queryAccessibleInterface(box().view()) : nullptr;
    }
    int indexOfChild(const QAccessibleInterface* child) const override
    {
        return child && child->object() == box().view() ? 0 : -1;
    }

    QStringList actionNames() const override { return { showMenuAction(), pressAction() }; }
    void doAction(const QString& name) override
    {
        if (!actionNames().contains(name))
            return;
        if (box().view()->isVisible())
            box().hidePopup();
        else
            box().showPopup();
    }

private:
    QComboBox& box() const { return *static_cast<QComboBox*>(object()); }

    /// Says the name and is never seen. The caption on the screen may lie anywhere.
    QLabel* label() const
    {
        static const auto name = QStringLiteral("AccessibleLabel");
        auto* label = box().findChild<QLabel*>(name, Qt::FindDirectChildrenOnly);
        if (!label) {
            label = new QLabel(&box());
            label->hide();
            label->setObjectName(name);
            label->setTextFormat(Qt::PlainText);
        }
        label->setText(box().accessibleName());
        return label;
    }
};

/// Takes the keys only for the texts on it, to which they don't come.
class AccessiblePage : public QAccessibleWidget {
public:
    explicit AccessiblePage(QScrollArea* page)
        : QAccessibleWidget(page)
    {
    }

    QAccessible::Role role() const override
    {
        return isText() ? QAccessible::Paragraph : QAccessible::Client;
    }

    QString text(QAccessible::Text kind) const override
    {
        const auto text = QAccessibleWidget::text(kind);
        if (kind != QAccessible::Description || !text.isEmpty() || !isText())
            return text;
        // From above, and each row from the left.
        QMap<std::pair<int, int>, QString> lines;
        for (const auto* child : widget()->findChildren<QWidget*>()) {
            const auto* label = qobject_cast<const QLabel*>(child);
            const auto line = label ? label->text() : child->accessibleName();
            const auto place = child->mapTo(widget(), child->rect().center());
            if (child->isVisible() && !(child->focusPolicy() & Qt::TabFocus) && !line.isEmpty())
                lines.insert({ place.y(), place.x() }, line);
        }
        // Without the invisible places where long names wrap.
        return lines.values().join('\n').remove(QChar(0x200b));
    }

private:
    bool isText() const { return widget()->focusPolicy() & Qt::TabFocus; }
};

/// A field that Tab comes to selects its text before Qt tells of the new focus. A screen reader
/// would first say a text without its name, and nothing at all where there is nothing to select.
class FieldWatch : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject* watched, QEvent* event) override
    {
        if (event->type() != QEvent::FocusIn || !QAccessible::isActive())
            return false;
        auto* field = qobject_cast<QLineEdit*>(watched);
        const auto reason = static_cast<QFocusEvent*>(event)->reason();
        if (!field || (reason != Qt::TabFocusReason && reason != Qt::BacktabFocusReason))
            return false;
        QFocusEvent withoutSelection(QEvent::FocusIn, Qt::OtherFocusReason);
        QCoreApplication::sendEvent(watched, &withoutSelection);
        QTimer::singleShot(0, field, [field] {
            if (field->hasFocus())
                field->selectAll();
        });
        return true;
    }
};

/// Delete and Return are about the current row of a list, but Qt tells of the list alone when Tab
/// comes to it.
class ListWatch : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject* watched, QEvent* event) override
    {
        if (event->type() != QEvent::FocusIn || !QAccessible::isActive())
            return false;
        const auto reason = static_cast<QFocusEvent*>(event)->reason();
        auto* view = qobject_cast<QAbstractItemView*>(watched);
        if (!view || (reason != Qt::TabFocusReason && reason != Qt::BacktabFocusReason))
            return false;
        // Qt tells of the list after this event.
        QTimer::singleShot(0, view, [view] {
            if (!view->hasFocus() || !view->currentIndex().isValid())
                return;
            sayRow(*view, view->currentIndex());
        });
        return false;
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
        QAccessibleEvent event(text, QAccessible::Focus);
        QAccessible::updateAccessibility(&event);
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

/// What has the focus already is said only when this comes from elsewhere, and not at once.
template <class Say> void comeFromElsewhere(QWidget& control, Say say)
{
    if (!QAccessible::isActive() || !control.hasFocus())
        return;
    auto* elsewhere = makeUnseen(control, QAccessible::StaticText);
    elsewhere->setFocusProxy(&control);
    QAccessibleEvent event(elsewhere, QAccessible::Focus);
    QAccessible::updateAccessibility(&event);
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

QAccessibleInterface* makeInterface(const QString&, QObject* object)
{
    if (auto* button = qobject_cast<QAbstractButton*>(object); button && isCheckable(*button))
        return new AccessibleToggle(button);
    if (auto* box = qobject_cast<QComboBox*>(object); box && !box->isEditable())
        return new AccessibleChoices(box);
    // That of a spin box is part of it.
    if (auto* field = qobject_cast<QLineEdit*>(object);
        field && field->objectName() != "qt_spinbox_lineedit")
        return new AccessibleField(field);
    // Screen readers would call it a "layered pane" whenever the focus comes into it.
    if (auto* pages = qobject_cast<QStackedWidget*>(object))
        return new QAccessibleWidget(pages, QAccessible::Client);
    if (auto* page = qobject_cast<QScrollArea*>(object))
        return new AccessiblePage(page);
    auto* widget = qobject_cast<QWidget*>(object);
    const auto role = widget ? widget->property(accessibleRoleProperty) : QVariant();
    return role.isValid() ? new QAccessibleWidget(widget, QAccessible::Role(role.toInt()))
                          : nullptr;
}

}

void sayRow(QAbstractItemView& view, const QModelIndex& row)
{
    if (!QAccessible::isActive() || !row.isValid())
        return;
    view.scrollTo(row);
    const auto place = view.viewport()->mapToGlobal(view.visualRect(row).center());
    auto* list = QAccessible::queryAccessibleInterface(&view);
    if (auto* said = list->childAt(place.x(), place.y())) {
        QAccessibleEvent event(said, QAccessible::Focus);
        QAccessible::updateAccessibility(&event);
    }
}

QuietChange::QuietChange()
    : m_listener(QAccessible::installUpdateHandler([](QAccessibleEvent*) {}))
{
}

QuietChange::~QuietChange() { QAccessible::installUpdateHandler(m_listener); }

void sayChangedRow(QAbstractItemView& view, const QModelIndex& row)
{
    if (row != view.currentIndex())
        return;
    comeFromElsewhere(view, [&view, row = QPersistentModelIndex(row)] {
        if (row == view.currentIndex())
            sayRow(view, row);
    });
}

void sayChangedControl(QWidget& control)
{
    comeFromElsewhere(control, [&control] {
        QAccessibleEvent event(&control, QAccessible::Focus);
        QAccessible::updateAccessibility(&event);
    });
}

void installAccessibleControls()
{
    QAccessible::installFactory(makeInterface);
    qApp->installEventFilter(new FieldWatch(qApp));
    qApp->installEventFilter(new ListWatch(qApp));
    qApp->installEventFilter(new WindowWatch(qApp));
    qApp->installEventFilter(new SearchMessageWatch(qApp));
}
