#include "Features/MenuEditor/Views/Onboarding/OnboardingBubble.h"

#include "Common/Views/Label.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Look/Appearance.h"

#include <QPainter>
#include <QPainterPath>
#include <QPushButton>
#include <QVBoxLayout>

namespace {

constexpr int textWidth = 228;
constexpr int arrowLength = 10;
constexpr int arrowHalfWidth = 9;
constexpr int cornerRadius = 8;

Label* wrappedLabel(const QString& text)
{
    auto* label = new Label(text, 12, QFont::Normal, SystemColor::SecondaryLabel);
    label->setWordWrap(true);
    label->setFixedSize(textWidth, label->heightForWidth(textWidth));
    return label;
}

bool isBeside(Qt::Edge side) { return side == Qt::LeftEdge || side == Qt::RightEdge; }

/// Where a bubble of this size would like to be, its arrow's tip on the point.
QRect frameAt(const QPoint& tip, Qt::Edge side, const QSize& size)
{
    QRect frame(QPoint(), size);
    frame.moveCenter(tip);
    switch (side) {
    case Qt::LeftEdge: frame.moveRight(tip.x() - 1); break;
    case Qt::RightEdge: frame.moveLeft(tip.x()); break;
    case Qt::TopEdge: frame.moveBottom(tip.y() - 1); break;
    case Qt::BottomEdge: frame.moveTop(tip.y()); break;
    }
    return frame;
}

}

OnboardingBubble::OnboardingBubble(const Text& text, Qt::Edge side, QWidget* parent)
    : QWidget(parent)
    , m_side(side)
    , m_next(new QPushButton(text.nextTitle))
    , m_skip(new QPushButton(localized("跳过")))
{
    m_next->setDefault(true);
    m_skip->setFlat(true);
    if (!text.canSkip)
        m_skip->hide();
    connect(m_next, &QPushButton::clicked, this, &OnboardingBubble::nextTapped);
    connect(m_skip, &QPushButton::clicked, this, &OnboardingBubble::skipTapped);

    auto* bottom = new QHBoxLayout;
    bottom->setSpacing(8);
    bottom->addWidget(new Label(text.counter, 10, QFont::Normal, SystemColor::TertiaryLabel));
    bottom->addStretch();
    bottom->addWidget(m_skip);
    bottom->addWidget(m_next);

    auto* layout = new QVBoxLayout(this);
    const auto arrowRoom = [side](Qt::Edge edge) { return side == edge ? arrowLength : 0; };
    // The arrow lies on the far side from where the bubble stands.
    layout->setContentsMargins(16 + arrowRoom(Qt::RightEdge), 12 + arrowRoom(Qt::BottomEdge),
        16 + arrowRoom(Qt::LeftEdge), 12 + arrowRoom(Qt::TopEdge));
    layout->setSpacing(0);
    layout->addWidget(new Label(text.title, 14, QFont::Bold));
    layout->addSpacing(6);
    layout->addWidget(wrappedLabel(text.body));
    layout->addSpacing(12);
    layout->addLayout(bottom);

    // Read aloud as soon as it has the keys.
    m_next->setAccessibleDescription(text.title + '\n' + text.body);
}

void OnboardingBubble::pointAt(const QPoint& place)
{
    const auto room = parentWidget()->rect().adjusted(8, 8, -8, -8);
    auto frame = frameAt(place, m_side, sizeHint());
    frame.moveRight(std::min(frame.right(), room.right()));
    frame.moveBottom(std::min(frame.bottom(), room.bottom()));
    frame.moveTopLeft({ std::max(frame.left(), room.left()), std::max(frame.top(), room.top()) });
    setGeometry(frame);
    m_tip = place - frame.topLeft();
    update();
}

QList<QPushButton*> OnboardingBubble::buttons() const
{
    return m_skip->isHidden() ? QList { m_next } : QList { m_skip, m_next };
}

QRect OnboardingBubble::box() const
{
    const auto room = [this](Qt::Edge edge) { return m_side == edge ? arrowLength : 0; };
    return rect().adjusted(
        room(Qt::RightEdge), room(Qt::BottomEdge), -room(Qt::LeftEdge), -room(Qt::TopEdge));
}

void OnboardingBubble::paintEvent(QPaintEvent*)
{
    const auto box = QRectF(this->box()).adjusted(0.5, 0.5, -0.5, -0.5);
    QPainterPath shape;
    shape.addRoundedRect(box, cornerRadius, cornerRadius);

    // Pointing up, from the middle of an edge that lies below the tip.
    QPolygonF arrow { QPointF(-arrowHalfWidth, arrowLength + 1), QPointF(0, 0.5),
        QPointF(arrowHalfWidth, arrowLength + 1) };
    const auto along = isBeside(m_side)
        ? std::clamp<qreal>(m_tip.y(), box.top() + 18, box.bottom() - 18)
        : std::clamp<qreal>(m_tip.x(), box.left() + 18, box.right() - 18);
    QTransform place;
    switch (m_side) {
    case Qt::BottomEdge: place.translate(along, 0); break;
    case Qt::TopEdge: place.translate(along, height()).rotate(180); break;
    case Qt::RightEdge: place.translate(0, along).rotate(-90); break;
    case Qt::LeftEdge: place.translate(width(), along).rotate(90); break;
    }
    QPainterPath arrowShape;
    arrowShape.addPolygon(place.map(arrow));

    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(SystemColor(SystemColor::Outline).color());
    painter.setBrush(SystemColor(SystemColor::Window).color());
    painter.drawPath(shape.united(arrowShape));
}
