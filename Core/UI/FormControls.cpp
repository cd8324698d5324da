/*
 * Provides form controls for numbers, paths, dates, choices and colors, along with the parsing of
 * what people type into them. `writtenNumber` reads numbers and `shownNumber` writes them, both by
 * the user's locale. The number field and the slider keep the exact number beside what they show,
 * because text and slider positions are coarser. `Stepper` follows the text of a line edit and
 * reports each step through `onChange`; it doesn't write into the field itself. `DateBox` keeps
 * its text in ISO form, since its stepping and selecting go by fixed places in it.
 */
#include "Core/UI/FormControls.h"

#include "Core/UI/AccessibleSlider.h"
#include "Platform/Base/Files/FileAddress.h"
#include "Platform/Base/Values/Digits.h"
#include "Platform/Desktop/Dialogs/ColorPanel.h"
#include "Platform/Desktop/Look/AccessibleControls.h"
#include "Platform/Desktop/Look/ControlShapes.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Look/SystemColor.h"

#include <algorithm>
#include <cmath>
#include <QAbstractItemView>
#include <QAccessible>
#include <QKeyEvent>
#include <QLocale>
#include <QMimeData>
#include <QRegularExpression>
#include <QScreen>
#include <QScrollBar>
#include <QStylePainter>
#include <QToolTip>
#include <QWheelEvent>

using namespace ControlShapes;

namespace {

// `QSlider` counts in whole numbers, so the range is divided into this many steps; from 0 to 50,
// one step is 0.05.
constexpr int sliderPositions = 1000;

// In "2026-12-25".
constexpr int yearEnd = 4;
// Both are cursor places: up to 4 the cursor is at the year, from 5 to 7 at the month, and beyond
// that at the day.
constexpr int monthEnd = 7;

/// Counting in steps of 0.1 would otherwise end at 0.30000000000000004.
double withoutRoundingError(double number, int digits = 12)
{
    // Both conversions use the C locale, so the way through text doesn't depend on the user's
    // decimal sign.
    return QString::number(number, 'g', digits).toDouble();
}

QString shownNumber(double number)
{
    auto locale = QLocale();
    locale.setNumberOptions(QLocale::OmitGroupSeparator);
    const auto size = std::abs(number);
    // Very small and very large numbers get an exponent: 0.00002 is written out, 0.000002 is not.
    // Zero needs its own test, as it lies below the lower limit.
    const auto isPlain = size == 0 || (size >= 1e-5 && size < 1e15);
    // The sums of plugins have such errors, too; whole numbers have none.
    if (number != std::trunc(number))
        number = withoutRoundingError(number, 14);
    // The shortest form has just the digits needed to read the same number back, so 2.5 gets no
    // trailing zeros.
    return locale.toString(number, isPlain ? 'f' : 'g', QLocale::FloatingPointShortest);
}

/// Without what sets off groups of digits. In German "1.250" is more than a thousand, but "12.50"
/// and "0.125" can only be fractions.
QString withoutGroups(const QString& number, const QLocale& locale)
{
    // Swiss keyboards have the plain apostrophe. Austria and Portugal have blanks in their
    // standards, but dots in their bills.
    const auto language = locale.language();
    const bool hasDots = locale.decimalPoint() == ","
        && (language == QLocale::German || language == QLocale::Portuguese);
    const auto separator
        = "[\\h'" + QRegularExpression::escape(locale.groupSeparator()) + (hasDots ? ".]" : "]");
    // The last group must have exactly three digits, while those before it may have two, as in the
    // Indian "12,34,567". With German separators "1.250,5" matches up to "1.250" and becomes
    // "1250,5"; "12.50" and "1.2505" don't match and stay as they are.
    const QRegularExpression groups(
        "^[+-]?[1-9]\\d{0,2}(?:" + separator + "\\d{2,3})*" + separator + "\\d{3}(?!\\d)");
    const auto grouped = groups.match(number).captured();
    // Only the matched beginning loses its separators. Without a match it is empty, and the text
    // comes back unchanged.
    return QString(grouped).remove(QRegularExpression(separator)) + number.mid(grouped.size());
}

std::optional<double> writtenNumber(const QString& text)
{
    const auto plain = withoutWideCharacters(text).trimmed();
    // The user's locale goes first and decides where both could read the text: under German
    // settings "1.250" is 1250. "1.5" fails there, since its dot is no decimal sign, and is then
    // read as 1.5 by the C locale.
    for (auto locale : { QLocale(), QLocale::c() }) {
        locale.setNumberOptions(QLocale::RejectGroupSeparator);
        auto isNumber = false;
        const auto number = locale.toDouble(withoutGroups(plain, locale), &isNumber);
        if (isNumber && std::isfinite(number))
            return number;
    }
    return {};
}

/// Three numbers with anything between them. One of four digits at the beginning is the year,
/// before month and day.
std::optional<QDate> writtenDate(const QString& typed)
{
    const auto text = withoutWideCharacters(typed).trimmed();
    // Eight digits in a row have nothing between them, so the pattern below couldn't split them.
    if (const auto date = QDate::fromString(text, "yyyyMMdd"); date.isValid())
        return date;
    static const QRegularExpression form(
        QStringLiteral("^\\D*(\\d{1,4})\\D+(\\d{1,2})\\D+(\\d{1,4})\\D*$"));
    const auto written = form.match(text);
    QString order = "yMd";
    // Without a leading year, the parts are sorted by where their letters stand in the user's
    // short date format. With "dd/MM/yyyy" the order becomes "dMy", and "3/12/2026" is the third
    // of December.
    if (written.capturedLength(1) != 4) {
        const auto personal = QLocale().dateFormat(QLocale::ShortFormat);
        std::ranges::sort(order, {}, [&](QChar part) { return personal.indexOf(part); });
    }
    // Text that didn't match gives empty captures and thus 0 for month and day, which makes the
    // date invalid further down.
    const auto number
        = [&](QChar part) { return written.captured(order.indexOf(part) + 1).toInt(); };
    auto year = number(u'y');
    if (year < 100) {
        // Two digits mean a year at most this far ahead, or else one in the century before. In
        // 2026, "46" becomes 2046 and "47" becomes 1947.
        constexpr int farthestAhead = 20;
        year += 2000;
        if (year > QDate::currentDate().year() + farthestAhead)
            year -= 100;
    }
    const QDate date(year, number(u'M'), number(u'd'));
    // The lower limit keeps out years of three digits, such as the 202 that stands there while
    // someone is typing 2026.
    return date.isValid() && year >= 1000 ? std::optional(date) : std::nullopt;
}

}

std::optional<double> NumberTextField::number() const
{
    // Text that is still as `setNumber` left it stands for the exact number. A third is shown with
    // 14 digits, and reading those back would change the value without anyone having typed.
    return text() == m_numberText ? m_number : writtenNumber(text());
}

void NumberTextField::setNumber(double number)
{
    // Number and text are stored before `setText`, because that emits `textChanged` at once and a
    // listener may call `number()`.
    m_number = number;
    m_numberText = shownNumber(number);
    setText(m_numberText);
}

void PathTextField::dragMoveEvent(QDragMoveEvent* event)
{
    // Only local files are handled here; other drags, such as selected text, keep the usual
    // behavior of a line edit.
    if (FileAddress::localPaths(event->mimeData()->urls()).isEmpty())
        return QLineEdit::dragMoveEvent(event);
    event->setDropAction(Qt::CopyAction);
    event->accept();
}

void PathTextField::dropEvent(QDropEvent* event)
{
    const auto paths = FileAddress::localPaths(event->mimeData()->urls());
    if (paths.isEmpty())
        return QLineEdit::dropEvent(event);
    event->setDropAction(Qt::CopyAction);
    event->accept();
    // Replaces the whole text, where a plain line edit would insert at the cursor. Of several
    // files the first one counts.
    setText(paths.first());
}

NumberSlider::NumberSlider(NumberRange range)
    : QSlider(Qt::Horizontal)
    , m_range(range)
    , m_number(range.minimum)
{
    makeSlidersAccessible();
    setRange(0, sliderPositions);
    setSingleStep(sliderPositions / 100);
    setPageStep(sliderPositions / 10);
    setMinimumHeight(22);
    // Only what the user does; between two positions lie numbers that a program may have set.
    connect(this, &QSlider::valueChanged, this, [this](int position) {
        // Position 250 in a range from 0 to 10 gives 2.5.
        m_number = withoutRoundingError(
            std::lerp(m_range.minimum, m_range.maximum, double(position) / sliderPositions));
        if (isSliderDown() || hasFocus())
            showNumber();
    });
}

void NumberSlider::setNumber(double number)
{
    number = std::clamp(number, m_range.minimum, m_range.maximum);
    const auto size = m_range.maximum - m_range.minimum;
    // Without the blocker, `valueChanged` would put the number of the rounded position in place of
    // the exact one: 0.1234 between 0 and 1 lands on position 123, which stands for 0.123.
    const QSignalBlocker blocker(this);
    // A range without extent would mean a division by zero, so the handle stays at the start.
    setValue(size > 0 ? qRound((number - m_range.minimum) / size * sliderPositions) : 0);
    m_number = number;
}

bool NumberSlider::event(QEvent* event)
{
    if (event->type() != QEvent::ToolTip)
        return QSlider::event(event);
    showNumber();
    return true;
}

// Not its `toolTip()`, which screen readers would say besides the value.
void NumberSlider::showNumber()
{
    // Finds the handle's place across the width, so that the number appears at the handle and not
    // at the pointer.
    const auto handle = QStyle::sliderPositionFromValue(minimum(), maximum(), value(), width());
    QToolTip::showText(mapToGlobal(QPoint(handle, height() / 2)), shownNumber(m_number), this);
}

Stepper::Stepper(NumberRange range, double step, QLineEdit& field)
    : m_range(range)
    , m_step(step)
{
    follow(field.text());
    // Keeps `m_number` equal to what the field says, so a step starts from a number just typed.
    connect(&field, &QLineEdit::textChanged, this, &Stepper::follow);
    setFixedSize(20, 28);
    setAttribute(Qt::WA_Hover);
    field.setProperty(accessibleRoleProperty, QAccessible::SpinBox);
    field.installEventFilter(this);
    // The press itself makes the first step and starts the timer with 400 ms; from the first
    // timeout on, steps follow every 60 ms. A short click therefore moves only once.
    connect(&m_repetition, &QTimer::timeout, this, [this] {
        m_repetition.setInterval(60);
        move(m_direction);
    });
}

void Stepper::follow(const QString& text)
{
    // Empty or unreadable text counts as the minimum: from 1 to 10 in steps of 1, the first step
    // up gives 2.
    m_number = writtenNumber(text).value_or(m_range.minimum);
    update();
}

void Stepper::move(int steps)
{
    // Clamping may turn a step around. With 15 in a range up to 10, a step up would land on 10 and
    // is dropped by the test below, while a step down may go to 10.
    const auto next = std::clamp(
        withoutRoundingError(m_number + steps * m_step), m_range.minimum, m_range.maximum);
    // People may type a number beyond the range.
    if ((next - m_number) * steps < 0)
        return;
    m_number = next;
    if (onChange)
        onChange(m_number);
    update();
}

bool Stepper::eventFilter(QObject* field, QEvent* event)
{
    // The cast relies on the filter being installed on the line edit alone.
    auto& text = static_cast<QLineEdit&>(*field);
    const auto key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event)->key() : 0;
    if (key != Qt::Key_Up && key != Qt::Key_Down)
        return QWidget::eventFilter(field, event);
    move(key == Qt::Key_Up ? 1 : -1);
    // With everything selected, the next digit typed replaces the number.
    text.selectAll();
    // The focus stays in the field during the step, so screen readers have to be told of the new
    // value.
    QAccessibleValueChangeEvent change(&text, m_number);
    QAccessible::updateAccessibility(&change);
    return true;
}

void Stepper::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    QStyleOption option;
    option.initFrom(this);
    box(painter, rect(), option.palette.button(), QPen(outline(option), 1));
    const QRectF up(0, 0, width(), height() / 2.0);
    const auto down = up.translated(0, up.height());
    if (m_direction != 0)
        box(painter, (m_direction > 0 ? up : down).adjusted(2, 2, -2, -2), tint(option, 0.16),
            Qt::NoPen, 3);
    // An arrow turns faint once the number has reached that end of the range.
    const auto arrowColor = [&](bool canMove) { return tint(option, canMove ? 0.7 : 0.3); };
    chevron(painter, up.center() + QPointF(0, 1), 2.8, arrowColor(m_number < m_range.maximum), 180);
    chevron(painter, down.center() - QPointF(0, 1), 2.8, arrowColor(m_number > m_range.minimum), 0);
}

void Stepper::mousePressEvent(QMouseEvent* event)
{
    if (event->button() != Qt::LeftButton)
        return;
    m_direction = event->position().y() < height() / 2.0 ? 1 : -1;
    m_repetition.start(400);
    move(m_direction);
}

void Stepper::mouseReleaseEvent(QMouseEvent*)
{
    m_repetition.stop();
    // Zero means that neither half is pressed, which also removes the shading in `paintEvent`.
    m_direction = 0;
    update();
}

DateBox::DateBox(QDate date)
{
    setDate(date);
    lineEdit()->installEventFilter(this);
    // Rewrites a date that can be read in ISO form when editing ends; text that can't be read
    // stays for the user to correct.
    connect(this, &QAbstractSpinBox::editingFinished, this, [this] {
        if (const auto written = this->date())
            setDate(*written);
    });
}

std::optional<QDate> DateBox::date() const { return writtenDate(text()); }

void DateBox::setDate(QDate date) { lineEdit()->setText(date.toString(Qt::ISODate)); }

void DateBox::stepBy(int steps)
{
    const auto* field = lineEdit();
    // The place has to be taken before `setDate`, which moves the cursor. With the whole text
    // selected, the end of the selection is 10, so the day changes.
    const auto place = field->hasSelectedText() ? field->selectionEnd() : field->cursorPosition();
    const auto old = date().value_or(QDate::currentDate());
    // Qt moves a day that the new month lacks to its last one: a month after 2026-01-31 is
    // 2026-02-28.
    setDate(place <= yearEnd    ? old.addYears(steps)
            : place <= monthEnd ? old.addMonths(steps)
                                : old.addDays(steps));
    selectPart(place);
}

bool DateBox::eventFilter(QObject* field, QEvent* event)
{
    // A plain click selects the part it hit, ready for typing or stepping; a selection made by
    // dragging is kept.
    if (event->type() == QEvent::MouseButtonRelease && !lineEdit()->hasSelectedText())
        selectPart(lineEdit()->cursorPosition());
    return QAbstractSpinBox::eventFilter(field, event);
}

void DateBox::focusInEvent(QFocusEvent* event)
{
    // After a click, `eventFilter` does the selecting. Text the user has modified isn't selected,
    // so typing can go on after a return to the window.
    QAbstractSpinBox::focusInEvent(event);
    // A window that opens selects the text of other first fields, but not this one's.
    if (event->reason() != Qt::MouseFocusReason && !lineEdit()->isModified())
        selectAll();
}

void DateBox::selectPart(int place)
{
    // Place 6 in "2026-12-25" selects from 5 to 7, the month.
    const auto start = place <= yearEnd ? 0 : place <= monthEnd ? yearEnd + 1 : monthEnd + 1;
    lineEdit()->setSelection(start, start == 0 ? yearEnd : 2);
}

ChoiceBox::ChoiceBox()
{
    setFocusPolicy(Qt::StrongFocus);
    // Long titles then don't widen the box; `paintEvent` shortens them, and the tool tip has the
    // full text.
    setSizeAdjustPolicy(AdjustToMinimumContentsLengthWithIcon);
    connect(this, &QComboBox::currentTextChanged, this,
        [this](const QString& text) { setToolTip(PlainText::toolTip(text)); });
    connect(this, &QComboBox::currentIndexChanged, this, &ChoiceBox::sayChoice);
}

/// In a list as narrow as the box, titles that differ in their middle would look the same.
void ChoiceBox::showPopup()
{
    const int widestList = std::min(600, screen()->availableSize().width());
    const int width
        = view()->sizeHintForColumn(0) + view()->verticalScrollBar()->sizeHint().width();
    // The list may be wider than the box, up to 600 or the width of the screen. Titles that still
    // don't fit get tool tips below.
    view()->setMinimumWidth(std::min(width, widestList));
    if (width > widestList) {
        for (int index = 0; index < count(); ++index)
            setItemData(index, PlainText::toolTip(itemText(index)), Qt::ToolTipRole);
    }
    QComboBox::showPopup();
    // Else the first arrow key would pass over the first row.
    if (currentIndex() < 0)
        view()->setCurrentIndex({});
}

void ChoiceBox::sayChoice(int index)
{
    // The open list tells of its rows.
    if (!QAccessible::isActive() || !hasFocus() || view()->isVisible())
        return;
    // Arrow keys change the choice of a closed box, too. It is announced as if the focus had moved
    // to that row of the hidden list.
    if (auto* choice = QAccessible::queryAccessibleInterface(view())->child(index)) {
        QAccessibleEvent event(choice, QAccessible::Focus);
        QAccessible::updateAccessibility(&event);
    }
}

void ChoiceBox::paintEvent(QPaintEvent*)
{
    QStylePainter painter(this);
    painter.setPen(palette().color(QPalette::Text));
    QStyleOptionComboBox option;
    initStyleOption(&option);
    painter.drawComplexControl(QStyle::CC_ComboBox, option);
    // The style draws `currentText`, so the placeholder is put there in its paler color while
    // nothing is chosen.
    if (currentIndex() < 0) {
        option.currentText = placeholderText();
        option.palette.setBrush(QPalette::ButtonText, palette().placeholderText());
    }
    const auto text
        = style()->subControlRect(QStyle::CC_ComboBox, &option, QStyle::SC_ComboBoxEditField, this);
    option.currentText
        = fontMetrics().elidedText(option.currentText, Qt::ElideMiddle, text.width() - 2);
    painter.drawControl(QStyle::CE_ComboBoxLabel, option);
}

// Leaves the wheel to the area around the box, so scrolling a form doesn't change a choice under
// the pointer.
void ChoiceBox::wheelEvent(QWheelEvent* event) { event->ignore(); }

ColorWell::ColorWell()
{
    setFixedSize(50, 50);
    setFocusPolicy(Qt::StrongFocus);
    setAttribute(Qt::WA_Hover);
    connect(this, &QAbstractButton::clicked, this, [this] {
        ColorPanel { .color = m_color }.pick(
            this, [this](const QColor& color) { setColor(color); });
    });
}

void ColorWell::setColor(const QColor& color)
{
    m_color = color;
    // The well has no text, so screen readers get the color as its hexadecimal name.
    setAccessibleDescription(color.name().toUpper());
    update();
}

std::optional<QColor> ColorWell::parsed(const QString& text)
{
    static const QRegularExpression digits(
        QStringLiteral("^(?:0x)?([0-9a-f]+)$"), QRegularExpression::CaseInsensitiveOption);
    const auto match = digits.match(text.trimmed().remove(u'#'));
    if (!match.hasMatch())
        return std::nullopt;
    // Of more than six digits the last six count, so "FF3366CC" gives "3366CC" and a leading alpha
    // value is dropped.
    auto number = match.captured(1).right(6);
    // "#36C" is short for "#3366CC".
    if (number.size() == 3)
        number = QString("%1%1%2%2%3%3").arg(number[0]).arg(number[1]).arg(number[2]);
    return QColor::fromRgb(QRgb(number.toUInt(nullptr, 16)));
}

void ColorWell::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    QStyleOption option;
    option.initFrom(this);
    const auto pen = hasFocus() ? QPen(option.palette.highlight(), 2) : QPen(outline(option), 1);
    box(painter, rect(), option.palette.button(), pen);
    // A disabled well shows a neutral tint in place of its color, which `m_color` still keeps.
    box(painter, rect().adjusted(5, 5, -5, -5), isEnabled() ? m_color : tint(option, 0.2),
        QPen(tint(option, 0.2), 1), 3);
}
