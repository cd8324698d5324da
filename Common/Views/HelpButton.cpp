#include "Common/Views/HelpButton.h"

#include "Common/Views/Label.h"
#include "Platform/Desktop/Look/SymbolIcon.h"

#include <QScreen>
#include <QVBoxLayout>

namespace {

constexpr auto textWidth = 236;
constexpr auto inset = 12;

/// Often covers the field that it explains, so a click on it closes it, too.
class Popover : public QFrame {
public:
    explicit Popover(QWidget* parent)
        : QFrame(parent, Qt::Popup | Qt::FramelessWindowHint)
    {
        setAttribute(Qt::WA_DeleteOnClose);
        setFrameStyle(StyledPanel);
    }

protected:
    void mouseReleaseEvent(QMouseEvent*) override { close(); }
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
