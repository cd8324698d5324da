#include "Features/MenuEditor/Views/Designer/PoofEffect.h"

#include <QPainter>
#include <QVariantAnimation>
#include <QWidget>

namespace {

constexpr int side = 56;
constexpr int duration = 280;

/// Some puffs that drift apart and shrink. Cut out of the window, since a translucent one is a
/// black square where no compositor runs.
QRegion cloud(double progress)
{
    constexpr int puffs = 6;
    const auto distance = 7 + 14 * progress;
    const auto radius = 10 * (1 - progress) + 1;
    QRegion cloud;
    for (int puff = 0; puff < puffs; ++puff) {
        QTransform turn;
        turn.translate(side / 2.0, side / 2.0).rotate(360.0 * puff / puffs);
        const auto center = turn.map(QPointF(distance, 0));
        const QRectF place(center.x() - radius, center.y() - radius, 2 * radius, 2 * radius);
        cloud += QRegion(place.toRect(), QRegion::Ellipse);
    }
    return cloud;
}

}

void showPoof(const QPoint& center)
{
    auto* window = new QWidget(nullptr,
        Qt::ToolTip | Qt::FramelessWindowHint | Qt::BypassWindowManagerHint
            | Qt::WindowTransparentForInput);
    window->setAttribute(Qt::WA_ShowWithoutActivating);
    window->setPalette(QColor(0xb4, 0xb4, 0xbc));
    window->setGeometry(QRect(center - QPoint(side / 2, side / 2), QSize(side, side)));
    window->setMask(cloud(0));
    window->show();

    auto* animation = new QVariantAnimation(window);
    animation->setStartValue(0.0);
    animation->setEndValue(1.0);
    animation->setDuration(duration);
    QObject::connect(animation, &QVariantAnimation::valueChanged, window,
        [window](const QVariant& progress) { window->setMask(cloud(progress.toDouble())); });
    QObject::connect(animation, &QVariantAnimation::finished, window, &QObject::deleteLater);
    animation->start();
}
