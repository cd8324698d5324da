/*
 * Describes a number slider to assistive technology in its own numbers. The factory installed by
 * `makeSlidersAccessible` makes one object for a slider, which reads and sets the live control and
 * keeps no values itself.
 */
#include "Core/UI/AccessibleSlider.h"

#include "Core/UI/FormControls.h"

#include <QAccessibleWidget>

namespace {

class AccessibleSlider : public QAccessibleWidget, public QAccessibleValueInterface {
public:
    explicit AccessibleSlider(NumberSlider* slider)
        : QAccessibleWidget(slider, QAccessible::Slider)
    {
    }

    void* interface_cast(QAccessible::InterfaceType type) override
    {
        // The value interface is a second base, so its address has to come from this cast.
        return type == QAccessible::ValueInterface ? static_cast<QAccessibleValueInterface*>(this)
                                                   : QAccessibleWidget::interface_cast(type);
    }

    QVariant currentValue() const override { return slider().number(); }
    void setCurrentValue(const QVariant& value) override { slider().setNumber(value.toDouble()); }
    QVariant minimumValue() const override { return slider().limits().minimum; }
    QVariant maximumValue() const override { return slider().limits().maximum; }
    QVariant minimumStepSize() const override
    {
        const auto limits = slider().limits();
        // With limits 100 and 300, a bar up to 100 and a step of 1, this gives 200 * 1 / 100 = 2.
        return (limits.maximum - limits.minimum) * slider().singleStep() / slider().maximum();
    }

private:
    NumberSlider& slider() const { return *static_cast<NumberSlider*>(object()); }
};

QAccessibleInterface* makeInterface(const QString&, QObject* object)
{
    auto* slider = dynamic_cast<NumberSlider*>(object);
    // Null leaves other objects to Qt's other factories.
    return slider ? new AccessibleSlider(slider) : nullptr;
}

}

void makeSlidersAccessible()
{
    [[maybe_unused]] static const auto isDone = [] {
        QAccessible::installFactory(makeInterface);
        return true;
    }();
}
