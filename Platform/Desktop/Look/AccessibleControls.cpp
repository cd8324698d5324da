/*
 * Tells screen readers more about toggles, combo boxes, line fields, stacked pages and scroll
 * areas than Qt does by itself. The factory makeInterface() picks an interface by the type of the
 * object, and its null leaves the object to Qt. The classes here override what they say
 * differently and pass the rest on to QAccessibleWidget. They read the widget at each question and
 * keep no state of their own, so an answer can't grow stale. Qt keeps interfaces it has made, so
 * the factory has to be installed before the first are asked for.
 */
#include "Platform/Desktop/Look/AccessibleControls.h"

#include "Platform/Desktop/Look/AccessibleField.h"

#include <algorithm>
#include <QAbstractItemView>
#include <QAccessibleWidget>
#include <QActionGroup>
#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QRegularExpression>
#include <QScrollArea>
#include <QStackedWidget>
#include <QToolButton>

namespace {

// Null for a tool button without a default action as well as for any other button, so callers have
// to check.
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
    // One of the three is enough. The group of the action has to be asked separately, because the
    // button itself doesn't know of it.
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

    // Decided at each question, since a button may join a group after its interface was made. The
    // role given to the constructor is then of no account.
    QAccessible::Role role() const override
    {
        return isOneOfSeveral(button()) ? QAccessible::RadioButton : QAccessible::CheckBox;
    }

    QString text(QAccessible::Text kind) const override
    {
        // Asking for the name from within the description goes one step deep and ends, as the name
        // never asks for the description.
        const auto text = QAccessibleWidget::text(kind);
        // The tool tip of a button with an action only repeats its title.
        if (kind == QAccessible::Description && text == this->text(QAccessible::Name))
            return {};
        if (kind != QAccessible::Name || !text.isEmpty())
            return text;
        // Without the mark of the shortcut.
        static const QRegularExpression mark("&(.)");
        // "&Save" becomes "Save". A doubled mark stands for a real one and is matched as a pair,
        // so "Salt && Pepper" becomes "Salt & Pepper".
        return button().text().replace(mark, "\\1");
    }

    QAccessible::State state() const override
    {
        auto state = QAccessibleWidget::state();
        // Only a check box has a third state. For other buttons `box` is null and the state is
        // never mixed.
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
        // A click, not setChecked(), so that the program hears of it as from the mouse, a disabled
        // button stays as it is and the chosen one of an exclusive group stays chosen.
        if (name == toggleAction())
            button().click();
        else
            QAccessibleWidget::doAction(name);
    }

private:
    // The cast holds because the constructor takes nothing but a QAbstractButton.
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
        // With "Blue" chosen in a box named "Colour", both name and value are "Blue", and "Colour"
        // comes through relations().
        return kind == QAccessible::Name || kind == QAccessible::Value
            ? box().currentText()
            : QAccessibleWidget::text(kind);
    }

    QList<std::pair<QAccessibleInterface*, QAccessible::Relation>> relations(
        QAccessible::Relation match) const override
    {
        auto relations = QAccessibleWidget::relations(match);
        // A label that Qt already knows for the box goes first. A second one would have the name
        // read twice.
        const auto hasLabel = std::ranges::any_of(
            relations, [](const auto& relation) { return relation.second == QAccessible::Label; });
        // `match` is a mask and may ask for several relations at once.
        if (match & QAccessible::Label && !hasLabel && !box().accessibleName().isEmpty())
            relations.append(
                { QAccessible::queryAccessibleInterface(label()), QAccessible::Label });
        return relations;
    }

    // The list of entries is the one child, whether it is open or not. child() and indexOfChild()
    // have to agree with this count.
    int childCount() const override { return 1; }
    QAccessibleInterface* child(int index) const override
    {
        return index == 0 ? QAccessible::queryAccessibleInterface(box().view()) : nullptr;
    }
    int indexOfChild(const QAccessibleInterface* child) const override
    {
        // Compares the widgets behind the interfaces, not the interfaces.
        return child && child->object() == box().view() ? 0 : -1;
    }

    // Both names do the same: they open the list, or close it if it is open.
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
        // Found again by its object name, so repeated questions don't add labels. The box is its
        // parent and deletes it.
        auto* label = box().findChild<QLabel*>(name, Qt::FindDirectChildrenOnly);
        if (!label) {
            label = new QLabel(&box());
            label->hide();
            label->setObjectName(name);
            // A name with "<" in it is to be read as it is, not taken for markup.
            label->setTextFormat(Qt::PlainText);
        }
        // Set each time, as the name may have changed since the label was made.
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
        // A description that the page has been given goes before the collected texts.
        if (kind != QAccessible::Description || !text.isEmpty() || !isText())
            return text;
        // From above, and each row from the left.
        QMap<std::pair<int, int>, QString> lines;
        // Searches at any depth. The map sorts by height first, then from the left: centres at
        // (20, 40), (200, 40) and (20, 90) are read in this order.
        for (const auto* child : widget()->findChildren<QWidget*>()) {
            const auto* label = qobject_cast<const QLabel*>(child);
            const auto line = label ? label->text() : child->accessibleName();
            const auto place = child->mapTo(widget(), child->rect().center());
            // What Tab reaches is left out, because it is read when the focus comes to it. Hidden
            // widgets and those without a text are skipped too.
            if (child->isVisible() && !(child->focusPolicy() & Qt::TabFocus) && !line.isEmpty())
                lines.insert({ place.y(), place.x() }, line);
        }
        // Without the invisible places where long names wrap.
        return lines.values().join('\n').remove(QChar(0x200b));
    }

private:
    // A page counts as a text when Tab stops at it.
    bool isText() const { return widget()->focusPolicy() & Qt::TabFocus; }
};

// The first match decides. Buttons that can't be checked and editable combo boxes fall through to
// the property at the end.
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
    // Matches QScrollArea and what derives from it, not other scrolling widgets such as lists and
    // text editors.
    if (auto* page = qobject_cast<QScrollArea*>(object))
        return new AccessiblePage(page);
    auto* widget = qobject_cast<QWidget*>(object);
    // Any widget that got this far can name its role by the property. Without it, or for an object
    // that is no widget, the answer is null.
    const auto role = widget ? widget->property(accessibleRoleProperty) : QVariant();
    return role.isValid() ? new QAccessibleWidget(widget, QAccessible::Role(role.toInt()))
                          : nullptr;
}

}

// Qt asks the factory installed last before the earlier ones, so these interfaces take precedence
// over its own.
void installAccessibleControls() { QAccessible::installFactory(makeInterface); }
