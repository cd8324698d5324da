/*
 * Shows a small window for 280 milliseconds and animates nothing but its mask. The window belongs
 * to no parent and deletes itself at the end, along with the animation it owns, so a caller has
 * nothing to keep or to stop.
 */
#include "Features/MenuEditor/Views/Designer/PoofEffect.h"

#include <QLineF>
#include <QRegion>
#include <QVariantAnimation>
#include <QWidget>

namespace {

constexpr int side = 56;
constexpr int duration = 280;

/// Some puffs that drift apart and shrink. Cut out of the window, since a translucent one is a
/// black square where no compositor runs.
QRegion cloud(double progress)
{
    constexpr int puffs = 7;
    // The outer puffs drift from 11 to 23 away from the middle while their radius falls from 9 to
    // 1. At the end they reach 24, still within the 28 between the middle and the window's edge.
    const auto distance = 11 + 12 * progress;
    const auto puff = [progress](const QPointF& center, double size) {
        const auto radius = size * (1 - progress) + 1;
        return QRegion(QRectF(center, QSizeF()).adjusted(-radius, -radius, radius, radius).toRect(),
            QRegion::Ellipse);
    };
    const QPointF middle(side / 2.0, side / 2.0);
    auto cloud = puff(middle, 10);
    for (int index = 0; index < puffs; ++index)
        cloud += puff(middle + QLineF::fromPolar(distance, 360.0 * index / puffs).p2(), 8);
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
    // Set before the window is shown, or the whole square could be seen first.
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
