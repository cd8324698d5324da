#include "Common/Views/HelpButton.h"

#include "Common/Views/Label.h"
#include "Platform/Desktop/Look/SymbolIcon.h"

#include <QApplication>
#include <QKeyEvent>
#include <QScreen>
#include <QVBoxLayout>

namespace {

constexpr auto textWidth = 236;
constexpr auto inset = 12;

/// Closes with the next click or key, and leaves it to what it was meant for, such as the field
/// that is explained: a popup would keep it, and what is written next would go to another field.
class Popover : public QFrame {
public:
    explicit Popover(QWidget* button)
        : QFrame(button, Qt::ToolTip)
    {
        setAttribute(Qt::WA_DeleteOnClose);
        setFrameStyle(StyledPanel);
        qApp->installEventFilter(this);
    }

    bool eventFilter(QObject* watched, QEvent* event) override
    {
        if (!watched->isWidgetType() || !isVisible())
            return false;
        switch (event->type()) {
        case QEvent::KeyPress:
            close();
            // Or it would close the window, too.
            return static_cast<QKeyEvent*>(event)->key() == Qt::Key_Escape;
        // On the button it only closes this.
        case QEvent::MouseButtonPress: close(); return watched == parent();
        case QEvent::InputMethod:
        case QEvent::WindowDeactivate: close(); return false;
        default: return false;
        }
    }
};

/// Below the button, but within the screen.
QPoint popoverPosition(const QWidget& button, const QSize& size)
{
    const auto screen = button.screen()->availableGeometry();
    const auto below
        = button.mapToGlobal(QPoint(button.width() / 2 - size.width() / 2, button.height() + 4));
    const auto above = button.mapToGlobal(QPoint(0, -4)).y() - size.height();
    const auto x = std::clamp(
        below.x(), screen.left(), std::max(screen.left(), screen.right() + 1 - size.width()));
    return { x,
        below.y() + size.height() <= screen.bottom() + 1 ? below.y()
                                                         : std::max(above, screen.top()) };
}

}

HelpButton::HelpButton(const QString& message, QWidget* parent)
    : QToolButton(parent)
    , m_message(message)
{
    setIcon(symbolIcon(QStringLiteral("questionmark.circle"), SystemColor::SecondaryLabel));
    setIconSize({ 16, 16 });
    setFixedSize(20, 20);
    setAutoRaise(true);
    setAccessibleName(message);
    connect(this, &QToolButton::clicked, this, &HelpButton::showHelp);
}

void HelpButton::showHelp()
{
    if (m_popover)
        m_popover->close();

    auto* popover = new Popover(this);
    auto* text = new Label(m_message, 12);
    text->setWordWrap(true);
    text->setFixedSize(textWidth, text->heightForWidth(textWidth));
    auto* layout = new QVBoxLayout(popover);
    layout->setContentsMargins(inset, inset, inset, inset);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    layout->addWidget(text);

    popover->move(popoverPosition(*this, popover->sizeHint()));
    popover->show();
    m_popover = popover;
}
