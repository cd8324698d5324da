/*
 * Resizes a window by the difference between the content size that is asked for and the present
 * one, so that bars around the content keep their room. A resize first ends an earlier animation,
 * then shifts the corner by the anchor, keeps the window on its screen and sets the geometry, at
 * once or step by step. The animation is a child of the window with a fixed name, and finding that
 * child is how a running resize is recognized.
 */
#include "Common/Views/DynamicWindowSizeManager.h"

#include <QLayout>
#include <QMainWindow>
#include <QScreen>
#include <QVariantAnimation>

namespace {

// A window that isn't a main window, or has no central widget, counts as content as a whole.
QSize contentSize(const QWidget& window)
{
    const auto* mainWindow = qobject_cast<const QMainWindow*>(&window);
    if (!mainWindow || !mainWindow->centralWidget())
        return window.size();
    // A window that was never shown hasn't placed its contents yet.
    window.layout()->activate();
    return mainWindow->centralWidget()->size();
}

/// Which share of the growth goes to the left and to the top.
QPointF growthBefore(WindowAnchor anchor)
{
    switch (anchor) {
    case WindowAnchor::TopLeft: return { 0, 0 };
    case WindowAnchor::TopCenter: return { 0.5, 0 };
    case WindowAnchor::Center: return { 0.5, 0.5 };
    case WindowAnchor::BottomLeft: return { 0, 1 };
    }
    Q_UNREACHABLE();
}

const auto animationName = QStringLiteral("DynamicWindowSizeManager");

QVariantAnimation* animationOf(const QWidget& window)
{
    return window.findChild<QVariantAnimation*>(animationName, Qt::FindDirectChildrenOnly);
}

/// Brings a change that is still under way to its end.
void finishAnimation(const QWidget& window)
{
    // Jumping to the end also runs `finish`, so the final geometry and a fixed size are in place
    // before the next resize measures the window.
    if (auto* running = animationOf(window))
        running->setCurrentTime(running->duration());
}

/// A window that grows beyond the lower edge of its screen moves up.
QRect onScreen(const QWidget& window, QRect target)
{
    const auto free = window.screen()->availableGeometry();
    const auto titleBar = window.geometry().top() - window.frameGeometry().top();
    // The title bar must stay below the upper edge. With free rows 0 to 1039 and a title bar of
    // 30, a target 400 high that reaches too low gets its top at 640. One that is 1100 high gets
    // 30 and sticks out below.
    if (target.bottom() > free.bottom())
        target.moveTop(std::max(free.top() + titleBar, free.bottom() + 1 - target.height()));
    return target;
}

void setGeometry(QWidget& window, const QRect& target, bool animated)
{
    constexpr auto duration = 180;
    // Equal limits mean a fixed size, which would hold back each change. They are lifted here, and
    // `finish` sets them again to the new size.
    const auto isFixed = window.minimumSize() == window.maximumSize();
    if (isFixed) {
        window.setMinimumSize(0, 0);
        window.setMaximumSize(QWIDGETSIZE_MAX, QWIDGETSIZE_MAX);
    }
    const auto finish = [&window, target, isFixed] {
        window.setGeometry(target);
        if (isFixed)
            window.setFixedSize(target.size());
    };
    // An invisible window emits nothing worth watching, so it takes the target directly.
    if (!animated || !window.isVisible())
        return finish();

    auto* animation = new QVariantAnimation(&window);
    animation->setObjectName(animationName);
    animation->setDuration(duration);
    animation->setEasingCurve(QEasingCurve::InOutQuad);
    animation->setStartValue(window.geometry());
    animation->setEndValue(target);
    QObject::connect(animation, &QVariantAnimation::valueChanged, &window,
        [&window](const QVariant& geometry) { window.setGeometry(geometry.toRect()); });
    QObject::connect(animation, &QVariantAnimation::finished, &window, finish);
    animation->start(QAbstractAnimation::DeleteWhenStopped);
}

}

QSize DynamicWindowSizeProvider::preferredContentSize() const
{
    const QSize smallest(300, 200);
    // The provider is often a widget as well, which only a cast at run time can tell. A hint of
    // 250 by 400 becomes 300 by 400; a provider that is no widget gets 300 by 200.
    const auto* view = dynamic_cast<const QWidget*>(this);
    return view ? view->sizeHint().expandedTo(smallest) : smallest;
}

void DynamicWindowSizeManager::resize(
    QWidget& window, const QSize& requested, bool animated, WindowAnchor anchor)
{
    finishAnimation(window);
    const auto growth = requested - contentSize(window);
    if (std::abs(growth.width()) <= 1 && std::abs(growth.height()) <= 1)
        return;
    const auto before = growthBefore(anchor);
    const auto old = window.geometry();
    // With `TopCenter`, a content that grows from 400 to 500 in width moves the left edge by 50 to
    // the left, and the middle stays.
    const QPoint position(old.x() - qRound(before.x() * growth.width()),
        old.y() - qRound(before.y() * growth.height()));
    setGeometry(window, onScreen(window, QRect(position, old.size() + growth)), animated);
}

void DynamicWindowSizeManager::resize(
    QWidget& window, const DynamicWindowSizeProvider& provider, bool animated)
{
    // Limits apply to the whole window, so what lies around the content is added to them. It is
    // measured before the resize, while window and content still match.
    const auto around = window.size() - contentSize(window);
    resize(window, provider.preferredContentSize(), animated);
    window.setMinimumSize(provider.minimumContentSize() + around);
    // Only the width decides whether there is a limit. Without one, the window keeps the maximum
    // that it has.
    if (provider.maximumContentSize().width() < QWIDGETSIZE_MAX)
        window.setMaximumSize(provider.maximumContentSize() + around);
}

bool DynamicWindowSizeManager::isResizing(const QWidget& window)
{
    return animationOf(window) != nullptr;
}
