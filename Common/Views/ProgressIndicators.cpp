/*
 * Paints progress as a disc, a ring or a bar, and shows a spinner for work without a known end.
 * The disc, ring and bar keep a fraction and colours, and their setters store a value and ask for
 * a repaint. The spinner runs on a beat, from a timer or a thread, that calls updateFrame while it
 * is animating and visible. A stop lets that beat go on until the fins have faded. The thread
 * doesn't touch the fins itself but posts each step to the main thread.
 */
#include "Common/Views/ProgressIndicators.h"

#include "Platform/Base/Queues/MainQueue.h"

#include <condition_variable>
#include <QEvent>
#include <QPainter>
#include <QPainterPath>

using namespace std::chrono_literals;

namespace {

constexpr auto frameTime = 50ms;
// The factor for each frame: a fin lit at 1 stands at about 0.85, 0.72 and 0.61 after one, two and
// three frames.
constexpr double fading = 0.85;
constexpr double stoppedAlpha = 0.15;

/// Calls on the main thread in steady time, and skips a call while the one before still waits.
std::jthread startBeat(const MainQueue::Sender& view, std::function<void()> step)
{
    return std::jthread([view, step = std::move(step)](const std::stop_token& stopped) {
        // Shared, because a posted call can outlive the thread. The call also holds its own copy
        // of the step, so a step may end the very thread that posted it.
        const auto isWaiting = std::make_shared<std::atomic<bool>>(false);
        std::mutex mutex;
        std::condition_variable_any pause;
        while (!stopped.stop_requested()) {
            if (!isWaiting->exchange(true)) {
                MainQueue::post(view, [step, isWaiting] {
                    *isWaiting = false;
                    step();
                });
            }
            std::unique_lock lock(mutex);
            // The predicate is never true, so the wait lasts the full frame unless a stop is
            // requested, which ends it at once and keeps the join short.
            pause.wait_for(lock, stopped, frameTime, [] { return false; });
        }
    });
}

}

RoundProgressView::RoundProgressView(const QSize& size, QWidget* parent)
    : QWidget(parent)
{
    resize(size);
}

void RoundProgressView::setProgress(double progress)
{
    m_progress = progress;
    update();
}

void RoundProgressView::setProgressTintColor(const QColor& color)
{
    m_progressTintColor = color;
    update();
}

void RoundProgressView::setBackgroundTintColor(const QColor& color)
{
    m_backgroundTintColor = color;
    update();
}

void RoundProgressView::setAnnular(bool isAnnular)
{
    m_isAnnular = isAnnular;
    update();
}

void RoundProgressView::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    if (m_isAnnular)
        paintRing(painter);
    else
        paintPie(painter);
}

void RoundProgressView::paintPie(QPainter& painter) const
{
    // The pen is 2 wide and centred on the edge, so the inset keeps the outline from being cut
    // off.
    const auto disc = QRectF(rect()).adjusted(2, 2, -2, -2);
    painter.setPen(QPen(m_progressTintColor, 2));
    painter.setBrush(m_backgroundTintColor);
    painter.drawEllipse(disc);

    const auto center = QRectF(rect()).center();
    const auto radius = (width() - 4) / 2.0;
    QPainterPath wedge(center);
    // Starts at twelve o'clock; the negative sweep runs clockwise. A progress of 0.25 sweeps -90
    // degrees and ends at three o'clock.
    wedge.arcTo(
        center.x() - radius, center.y() - radius, 2 * radius, 2 * radius, 90, -360 * m_progress);
    wedge.closeSubpath();
    painter.fillPath(wedge, Qt::white);
}

void RoundProgressView::paintRing(QPainter& painter) const
{
    constexpr double lineWidth = 5;
    // Half the line lies outside the radius: a width of 37 gives 16, and the stroke reaches 18.5,
    // just the edge of the widget.
    const auto radius = (width() - lineWidth) / 2;
    const auto center = QRectF(rect()).center();
    const QRectF ring(center.x() - radius, center.y() - radius, 2 * radius, 2 * radius);
    const auto drawArc = [&](const QColor& color, double degrees) {
        QPainterPath arc;
        arc.arcMoveTo(ring, 90);
        arc.arcTo(ring, 90, -degrees);
        painter.strokePath(arc, QPen(color, lineWidth, Qt::SolidLine, Qt::RoundCap));
    };
    drawArc(m_backgroundTintColor, 360);
    drawArc(m_progressTintColor, 360 * m_progress);
}

BarProgressView::BarProgressView(QWidget* parent)
    : QWidget(parent)
{
    resize(120, 20);
}

void BarProgressView::setProgress(double progress)
{
    m_progress = progress;
    update();
}

void BarProgressView::setLineColor(const QColor& color)
{
    m_lineColor = color;
    update();
}

void BarProgressView::setProgressRemainingColor(const QColor& color)
{
    m_progressRemainingColor = color;
    update();
}

void BarProgressView::setProgressColor(const QColor& color)
{
    m_progressColor = color;
    update();
}

void BarProgressView::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    const auto border = QRectF(rect()).adjusted(2, 2, -2, -2);
    painter.setPen(QPen(m_lineColor, 2));
    painter.setBrush(m_progressRemainingColor);
    painter.drawRoundedRect(border, border.height() / 2, border.height() / 2);

    const auto filledWidth = width() * m_progress;
    // Needed because the clip below has a minimum width and would show the round end even at zero.
    if (filledWidth <= 0)
        return;
    const auto bar = QRectF(rect()).adjusted(4, 4, -4, -4);
    // At 120 by 20 the bar is 12 high and the radius 6, so the clip is at least 10 wide. A
    // progress of 0.05 would give only 6.
    const auto radius = bar.height() / 2;
    QPainterPath filled;
    filled.addRoundedRect(bar, radius, radius);
    // However small the fraction, the whole round end shows.
    painter.setClipRect(QRectF(0, 0, std::max(filledWidth, radius + 4), height()));
    painter.fillPath(filled, m_progressColor);
}

SpinningProgressView::SpinningProgressView(const QSize& size, QWidget* parent)
    : QWidget(parent)
{
    resize(size);
    m_finAlphas.fill(1);
    m_animationTimer.setInterval(frameTime);
    connect(&m_animationTimer, &QTimer::timeout, this, [this] { updateFrame(); });
}

void SpinningProgressView::startAnimation()
{
    // A spinner that is fading out still counts as animating, yet has to be started again.
    if (!m_isAnimating || m_isFadingOut)
        startAnimationNow();
}

void SpinningProgressView::stopAnimation()
{
    m_isFadingOut = true;
    // A hidden spinner has no beat that could finish the fade.
    if (!isVisible())
        stopAnimationNow();
}

void SpinningProgressView::setColor(const QColor& color)
{
    m_color = color;
    update();
}

void SpinningProgressView::setUsesThreadedAnimation(bool usesThread)
{
    m_usesThreadedAnimation = usesThread;
    if (m_isAnimating)
        startAnimationNow();
}

void SpinningProgressView::setDisplayedWhenStopped(bool isDisplayed)
{
    m_isDisplayedWhenStopped = isDisplayed;
    if (!m_isAnimating)
        setHidden(!isDisplayed);
}

void SpinningProgressView::startAnimationNow()
{
    stopBeat();
    m_isAnimating = true;
    m_isFadingOut = false;
    // The first frame steps down to 0, the fin at the top.
    m_position = 1;
    // The animating flag stays set, so that the ParentChange event can start the beat later.
    if (!parentWidget())
        return;
    if (!m_isDisplayedWhenStopped)
        show();
    // show() may have started the beat already through the Show event. That does no harm, as the
    // old beat is stopped first.
    runWhileVisible();
}

void SpinningProgressView::stopAnimationNow()
{
    stopBeat();
    // Cleared before hide(), whose Hide event comes back to runWhileVisible and must find nothing
    // to run.
    m_isAnimating = false;
    m_isFadingOut = false;
    if (!m_isDisplayedWhenStopped)
        hide();
    update();
}

void SpinningProgressView::runWhileVisible()
{
    stopBeat();
    if (!m_isAnimating || !isVisible())
        return;
    if (!m_usesThreadedAnimation)
        return m_animationTimer.start();
    m_animationThread = startBeat(this, [this] {
        // A step posted before the beat was stopped can still arrive afterwards.
        if (m_isAnimating)
            updateFrame();
    });
}

void SpinningProgressView::stopBeat()
{
    m_animationTimer.stop();
    // Assigning an empty thread asks the old one to stop and joins it.
    m_animationThread = {};
}

void SpinningProgressView::updateFrame()
{
    // Counts down because the fins are painted anticlockwise, so the light moves clockwise. Twelve
    // frames of 50 ms make a turn in 0.6 seconds.
    m_position = m_position > 0 ? m_position - 1 : finCount - 1;
    for (auto& alpha : m_finAlphas)
        alpha = std::max(floorAlpha(), alpha * fading);
    if (!m_isFadingOut)
        m_finAlphas[m_position] = m_color.alphaF();
    else if (std::ranges::all_of(m_finAlphas,
                 [this](double alpha) { return std::abs(alpha - floorAlpha()) <= 0.01; }))
        stopAnimationNow();
    update();
}

bool SpinningProgressView::event(QEvent* event)
{
    switch (event->type()) {
    case QEvent::ParentChange:
        if (!parentWidget())
            stopAnimationNow();
        else if (m_isAnimating)
            startAnimationNow();
        break;
    case QEvent::Show:
    case QEvent::Hide: runWhileVisible(); break;
    default: break;
    }
    return QWidget::event(event);
}

void SpinningProgressView::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.translate(QRectF(rect()).center());
    const double size = std::min(width(), height());
    for (const auto finAlpha : m_finAlphas) {
        auto color = m_color;
        color.setAlphaF(float(m_isAnimating ? finAlpha : stoppedAlpha));
        // The measures scale with the widget: at a size of 32 the line is 2.75 wide and runs from
        // 7.5 to 13.5 above the centre.
        painter.setPen(QPen(color, size * 0.0859375, Qt::SolidLine, Qt::RoundCap));
        painter.drawLine(QPointF(0, -size * 0.234375), QPointF(0, -size * 0.421875));
        painter.rotate(-360.0 / finCount);
    }
}
