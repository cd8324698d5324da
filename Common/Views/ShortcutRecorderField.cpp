#include "Common/Views/ShortcutRecorderField.h"

#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Input/PressedKey.h"
#include "Platform/Desktop/Look/AccessibleControls.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/ControlShapes.h"
#include "Platform/Desktop/Look/SymbolIcon.h"

#include <QAccessible>
#include <QApplication>
#include <QKeyEvent>
#include <QKeySequence>
#include <QToolButton>

using namespace ControlShapes;

namespace {

constexpr int fieldHeight = 28;
constexpr int clearButtonSize = 16;
constexpr int inset = 4;

/// Stands for all keys without a code of their own.
constexpr KeyCodes::Code unnamedKey = 0xffff;

bool isModifierKey(int key)
{
    switch (key) {
    case Qt::Key_Shift:
    case Qt::Key_Control:
    case Qt::Key_Meta:
    case Qt::Key_Alt:
    case Qt::Key_AltGr:
    case Qt::Key_Super_L:
    case Qt::Key_Super_R:
    case Qt::Key_Hyper_L:
    case Qt::Key_Hyper_R:
    case Qt::Key_Mode_switch:
    case Qt::Key_CapsLock:
    case Qt::Key_NumLock:
    case Qt::Key_ScrollLock: return true;
    default: return false;
    }
}

}

ShortcutRecorderField::ShortcutRecorderField(QWidget* parent)
    : QWidget(parent)
    , m_clearButton(new QToolButton(this))
{
    setFont(Appearance::font(12));
    setFocusPolicy(Qt::StrongFocus);
    setProperty(accessibleRoleProperty, QAccessible::Button);
    setAccessibleName(localized("快捷键"));
    setMinimumHeight(fieldHeight);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);

    m_clearButton->setIcon(
        symbolIcon(QStringLiteral("xmark.circle.fill"), SystemColor::SecondaryLabel));
    m_clearButton->setIconSize({ clearButtonSize, clearButtonSize });
    m_clearButton->setFixedSize(clearButtonSize + 4, clearButtonSize + 4);
    m_clearButton->setAutoRaise(true);
    m_clearButton->setFocusPolicy(Qt::NoFocus);
    m_clearButton->setAccessibleName(localized("清除"));
    m_clearButton->setToolTip(localized("清除"));
    connect(m_clearButton, &QToolButton::clicked, this, [this] { change(std::nullopt); });
    updateDisplay();
}

void ShortcutRecorderField::setShortcut(const std::optional<KeyboardShortcut>& shortcut)
{
    m_shortcut = shortcut;
    updateDisplay();
}

void ShortcutRecorderField::setShortcutString(const std::optional<QString>& text)
{
    setShortcut(KeyboardShortcut::parse(text.value_or(QString())));
}

QSize ShortcutRecorderField::sizeHint() const { return { 120, fieldHeight }; }

void ShortcutRecorderField::setState(State state)
{
    m_state = state;
    updateDisplay();
}

void ShortcutRecorderField::startRecording()
{
    setState(State::Recording);
    setFocus();
}

void ShortcutRecorderField::change(const std::optional<KeyboardShortcut>& shortcut)
{
    setShortcut(shortcut);
    if (onShortcutChanged)
        onShortcutChanged(shortcut);
}

void ShortcutRecorderField::record(const QKeyEvent& event)
{
    constexpr KeyCodes::Code backspace = 51;
    constexpr KeyCodes::Code forwardDelete = 117;
    constexpr KeyCodes::Code escape = 53;
    const KeyboardShortcut pressed(pressedKey(event).value_or(unnamedKey), heldModifiers(event));
    // Without a name, such as “Ö”, it can't be stored, and would never work.
    const bool hasName = !pressed.keyEquivalent().isEmpty();
    if (pressed.keyCode == backspace || pressed.keyCode == forwardDelete)
        change(std::nullopt);
    else if (pressed.isValid() && hasName && pressed.keyCode != escape)
        change(pressed);
    else if (pressed.keyCode != escape)
        return QApplication::beep();
    setState(State::KeyHeld);
}

void ShortcutRecorderField::handleKeyPress(const QKeyEvent& event)
{
    if (event.isAutoRepeat() || isModifierKey(event.key()))
        return;
    if (m_state == State::Recording) {
        record(event);
    } else if (m_state == State::Idle) {
        m_wasStartedByMouse = false;
        startRecording();
    }
}

bool ShortcutRecorderField::event(QEvent* event)
{
    if (event->type() != QEvent::ShortcutOverride && event->type() != QEvent::KeyPress
        && event->type() != QEvent::KeyRelease)
        return QWidget::event(event);

    const auto& key = static_cast<const QKeyEvent&>(*event);
    if (event->type() == QEvent::KeyRelease) {
        if (m_state == State::KeyHeld && !key.isAutoRepeat() && !isModifierKey(key.key()))
            returnFocus();
        return QWidget::event(event);
    }
    const auto isStart
        = key.key() == Qt::Key_Space || key.key() == Qt::Key_Return || key.key() == Qt::Key_Enter;
    if (m_state == State::Idle && !isStart)
        return QWidget::event(event);
    // Taken before the menus obey the keys, and before Qt moves the focus with Tab.
    if (event->type() == QEvent::KeyPress)
        handleKeyPress(key);
    event->accept();
    return true;
}

/// Someone who works with the mouse goes on there. After the keyboard, Tab has to go on from here.
/// If nothing had the keys, Qt would hand them to the first control of the window, later.
void ShortcutRecorderField::returnFocus()
{
    setState(State::Idle);
    if (m_wasStartedByMouse && window()->focusWidget() == this)
        parentWidget()->setFocus();
}

void ShortcutRecorderField::focusOutEvent(QFocusEvent* event)
{
    QWidget::focusOutEvent(event);
    if (m_state == State::KeyHeld)
        returnFocus();
    else
        setState(State::Idle);
}

void ShortcutRecorderField::mousePressEvent(QMouseEvent* event)
{
    if (event->button() != Qt::LeftButton || m_state == State::Recording)
        return;
    m_wasStartedByMouse = true;
    startRecording();
}

void ShortcutRecorderField::resizeEvent(QResizeEvent*)
{
    m_clearButton->move(
        width() - m_clearButton->width() - inset, (height() - m_clearButton->height()) / 2);
}

QString ShortcutRecorderField::shownText() const
{
    if (isRecording())
        return localized("请按下快捷键...");
    if (!m_shortcut)
        return localized("点击录入快捷键");
    return QKeySequence(m_shortcut->keyCombination()).toString(QKeySequence::NativeText);
}

void ShortcutRecorderField::updateDisplay()
{
    m_clearButton->setVisible(m_shortcut && !isRecording());
    setAccessibleDescription(shownText());
    update();
}

void ShortcutRecorderField::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    QStyleOption option;
    option.initFrom(this);
    const SystemColor blue = SystemColor::Blue;
    const auto pen = isRecording() ? QPen(blue.color(), 1)
        : showsFocus(option)       ? QPen(option.palette.highlight(), 2)
                                   : QPen(outline(option), 1);
    box(painter, rect(), option.palette.base(), pen);
    if (isRecording())
        box(painter, rect(), blue.withAlpha(0.1).color(), Qt::NoPen);

    const auto textColor = isRecording() ? blue
        : m_shortcut                     ? SystemColor(SystemColor::Label)
                                         : SystemColor(SystemColor::Placeholder);
    // In the middle also where the button shows.
    const auto space = m_clearButton->width() + 2 * inset;
    const auto text = rect().adjusted(space, 0, -space, 0);
    painter.setPen(textColor.color());
    painter.drawText(
        text, Qt::AlignCenter, fontMetrics().elidedText(shownText(), Qt::ElideRight, text.width()));
}
