#include "Platform/Desktop/Look/AccessibleToggle.h"

#include <QAccessibleWidget>
#include <QActionGroup>
#include <QButtonGroup>
#include <QCheckBox>
#include <QRegularExpression>
#include <QToolButton>

namespace {

/// Choosing it takes the choice from another one, as with the tabs of a window.
bool isOneOfSeveral(const QAbstractButton& button)
{
    const auto* toolButton = qobject_cast<const QToolButton*>(&button);
    const auto* action = toolButton ? toolButton->defaultAction() : nullptr;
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

QAccessibleInterface* makeInterface(const QString&, QObject* object)
{
    auto* button = qobject_cast<QAbstractButton*>(object);
    return button && button->isCheckable() ? new AccessibleToggle(button) : nullptr;
}

}

void installAccessibleToggles() { QAccessible::installFactory(makeInterface); }
