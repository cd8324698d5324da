/*
 * Supplies Qt with accessibility objects for choice boxes and number sliders.
 * `makeFormControlsAccessible` installs a factory, which Qt asks whenever it needs the object of a
 * control, and the factory picks the class by the control's type. The objects copy nothing: they
 * read the live control on each question, so there is nothing to keep up to date.
 */
#include "Core/UI/AccessibleFormControls.h"

#include "Core/UI/FormControls.h"

#include <QAbstractItemView>
#include <QAccessibleWidget>
#include <QLabel>

namespace {

/// Qt calls a list of choices like the chosen one, and leaves its own name out.
class AccessibleChoiceBox : public QAccessibleWidget {
public:
    explicit AccessibleChoiceBox(ChoiceBox* box)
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
        // The base class isn't asked for labels, so a caption that it finds can't appear beside
        // the one added below.
        auto relations = QAccessibleWidget::relations(match & ~QAccessible::Label);
        if (match & QAccessible::Label && !box().accessibleName().isEmpty())
            relations.append(
                { QAccessible::queryAccessibleInterface(label()), QAccessible::Label });
        return relations;
    }

    // The view of the list is the only child; `child` and `indexOfChild` have to agree that it is
    // number 0.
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
        // Both names do the same: they open the list, or close it when it is open.
        if (!actionNames().contains(name))
            return;
        if (box().view()->isVisible())
            box().hidePopup();
        else
            box().showPopup();
    }

private:
    ChoiceBox& box() const { return *static_cast<ChoiceBox*>(object()); }

    /// Says the name and is never seen. The caption on the screen may lie anywhere.
    QLabel* label() const
    {
        static const auto name = QStringLiteral("AccessibleLabel");
        // Found again by its name, so that repeated questions don't add a label each time. The box
        // owns it.
        auto* label = box().findChild<QLabel*>(name, Qt::FindDirectChildrenOnly);
        if (!label) {
            label = new QLabel(&box());
            label->setObjectName(name);
            label->setTextFormat(Qt::PlainText);
        }
        // Set on each call, as the accessible name may have changed since the last one.
        label->setText(box().accessibleName());
        return label;
    }
};

/// The number instead of the place on the bar.
class AccessibleSlider : public QAccessibleWidget, public QAccessibleValueInterface {
public:
    explicit AccessibleSlider(NumberSlider* slider)
        : QAccessibleWidget(slider, QAccessible::Slider)
    {
    }

    void* interface_cast(QAccessible::InterfaceType type) override
    {
        // The cast matters: the caller gets a bare pointer and takes it for the value interface,
        // which isn't where this object begins.
        return type == QAccessible::ValueInterface ? static_cast<QAccessibleValueInterface*>(this)
                                                   : QAccessibleWidget::interface_cast(type);
    }

    QString text(QAccessible::Text kind) const override
    {
        return kind == QAccessible::Value ? QString::number(slider().number())
                                          : QAccessibleWidget::text(kind);
    }

    QVariant currentValue() const override { return slider().number(); }
    void setCurrentValue(const QVariant& value) override { slider().setNumber(value.toDouble()); }
    QVariant minimumValue() const override { return slider().limits().minimum; }
    QVariant maximumValue() const override { return slider().limits().maximum; }
    QVariant minimumStepSize() const override
    {
        const auto limits = slider().limits();
        // Converts a step of the bar to the numbers: with limits 0 and 200, a bar up to 100 and a
        // step of 5 it is 200 * 5 / 100 = 10.
        return (limits.maximum - limits.minimum) * slider().singleStep() / slider().maximum();
    }

private:
    NumberSlider& slider() const { return *static_cast<NumberSlider*>(object()); }
};

QAccessibleInterface* makeInterface(const QString&, QObject* object)
{
    if (auto* box = dynamic_cast<ChoiceBox*>(object))
        return new AccessibleChoiceBox(box);
    if (auto* slider = dynamic_cast<NumberSlider*>(object))
        return new AccessibleSlider(slider);
    // Null lets Qt go on to its other factories for this object.
    return nullptr;
}

}

void makeFormControlsAccessible()
{
    // A static's initialiser runs once, so each control may call this.
    [[maybe_unused]] static const auto isDone = [] {
        QAccessible::installFactory(makeInterface);
        return true;
    }();
}
