#pragma once

#include <functional>
#include <optional>
#include <QAbstractButton>
#include <QAbstractSpinBox>
#include <QComboBox>
#include <QDate>
#include <QDragEnterEvent>
#include <QLineEdit>
#include <QSlider>
#include <QTimer>

// The controls of forms that Qt has no ready ones for.

struct NumberRange {
    double minimum = 0;
    double maximum = 100;
};

/// A number, shown as short as possible and without group separators.
class NumberTextField : public QLineEdit {
public:
    /// Nothing when the text is no number. A number that nobody has edited is exactly the one set.
    std::optional<double> number() const;
    void setNumber(double number);
    /// Does it wait for somebody to correct what is no number?
    bool isWrong() const { return isEnabled() && !number() && !text().trimmed().isEmpty(); }

private:
    std::optional<double> m_number;
    QString m_numberText;
};

/// A path. That of a dropped file takes the place of what stands there.
class PathTextField : public QLineEdit {
protected:
    void dragEnterEvent(QDragEnterEvent* event) override { dragMoveEvent(event); }
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dropEvent(QDropEvent* event) override;
};

/// A slider over real numbers. It shows its number while it moves, and below the pointer.
class NumberSlider : public QSlider {
public:
    explicit NumberSlider(NumberRange range);

    NumberRange limits() const { return m_range; }
    double number() const { return m_number; }
    void setNumber(double number);

protected:
    bool event(QEvent* event) override;

private:
    void showNumber();

    const NumberRange m_range;
    double m_number;
};

/// Two arrows for the mouse that count up and down from what stands in their field, which does the
/// same by the arrow keys.
class Stepper : public QWidget {
public:
    Stepper(NumberRange range, double step, QLineEdit& field);

    std::function<void(double number)> onChange;

    bool eventFilter(QObject* field, QEvent* event) override;

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    void follow(const QString& text);
    void move(int steps);

    const NumberRange m_range;
    const double m_step;
    double m_number;
    /// Up or down while the mouse button is held.
    int m_direction = 0;
    QTimer m_repetition;
};

/// A date that is typed as it is shown, or in the order of the user's country. The arrows change
/// the part that the cursor is in.
class DateBox : public QAbstractSpinBox {
public:
    explicit DateBox(QDate date);

    /// Nothing when the text is no date.
    std::optional<QDate> date() const;
    void setDate(QDate date);

    void stepBy(int steps) override;
    bool eventFilter(QObject* field, QEvent* event) override;

protected:
    StepEnabled stepEnabled() const override { return StepUpEnabled | StepDownEnabled; }
    void focusInEvent(QFocusEvent* event) override;

private:
    void selectPart(int place);
};

/// A list of choices. A title that is too long is shortened in the middle. The wheel scrolls what
/// the box lies in.
class ChoiceBox : public QComboBox {
public:
    ChoiceBox();

    void showPopup() override;

protected:
    void paintEvent(QPaintEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    /// A screen reader hears nothing of a choice that is changed while the list is closed.
    void sayChoice(int index);
};

/// Shows a colour, and lets the user pick another.
class ColorWell : public QAbstractButton {
public:
    ColorWell();

    QColor color() const { return m_color; }
    void setColor(const QColor& color);
    /// From "#RRGGBB".
    static std::optional<QColor> parsed(const QString& text);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QColor m_color = Qt::black;
};
