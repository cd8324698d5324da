/*
 * Covers a host widget with a dark panel that holds an indicator and two texts while work goes on.
 * A change of text, font or mode leads to layOut(), which wraps the texts, lets frames() compute
 * the rectangles and applies them. show() reaches beginShowing() after the grace time; hide()
 * reaches beginHiding() after the minimum time and then finishHiding(), which may give up the
 * overlay and tells the completion and the delegate last. animate() does the fading and zooming
 * for both. Meanwhile the overlay keeps the keyboard focus away from the views it covers.
 */
#include "Common/Views/ProgressHUD.h"

#include "Common/Views/ProgressIndicators.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Look/Appearance.h"

#include <cmath>
#include <QApplication>
#include <QEvent>
#include <QGraphicsOpacityEffect>
#include <QMouseEvent>
#include <QPainter>
#include <QTextLayout>

using namespace std::chrono_literals;
using std::chrono::steady_clock;

namespace {

constexpr auto animationTime = 300ms;
constexpr int lineSpacing = 4;
/// Beside each text, so that it doesn't touch the edge of its frame.
constexpr int textPadding = 10;

/// What is wider than the host goes on below.
QString inLines(QString text, const QFont& font, int widest)
{
    // QTextLayout breaks a line at the separator, not at '\n'. replace() changes the text itself,
    // one character for one, so the positions used below match it.
    QTextLayout layout(text.replace('\n', QChar::LineSeparator), font);
    QTextOption wrapping;
    // A word that is wider than a whole line is broken inside.
    wrapping.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    layout.setTextOption(wrapping);
    QStringList lines;
    layout.beginLayout();
    for (auto line = layout.createLine(); line.isValid(); line = layout.createLine()) {
        line.setLineWidth(widest);
        // trimmed() also removes the separator or the space at which the line ended.
        lines << text.mid(line.textStart(), line.textLength()).trimmed();
    }
    layout.endLayout();
    return lines.join('\n');
}

// Halves are rounded away from zero: 101 and 50 give 25.5 and so 26.
int centered(int outer, int inner) { return int(std::round((outer - inner) / 2.0)); }

}

/// The dark panel with its two texts.
class ProgressHUD::Bezel : public QWidget {
public:
    // Painting uses the wrapped lines and the frame, not the text itself, so a new text shows only
    // after layOut() has set both.
    struct Text {
        QString text;
        QFont font;
        // Without a value the text is white.
        std::optional<QColor> color = {};
        QString lines = {};
        QRect frame = {};

        QSize wrapped(int widest)
        {
            // The wrapped lines are kept for painting. An empty text returns an empty size, which
            // frames() treats as a part that isn't there.
            lines = inLines(text, font, widest);
            return lines.isEmpty() ? QSize() : QFontMetrics(font).size(0, lines);
        }
    };

    explicit Bezel(QWidget* parent)
        : QWidget(parent)
    {
    }

    Text label { .text = {}, .font = Appearance::font(14, QFont::Medium) };
    Text detailsLabel { .text = {}, .font = Appearance::font(12, QFont::Bold) };
    int cornerRadius = 10;

protected:
    void paintEvent(QPaintEvent*) override
    {
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        // On dark ground only its edge sets the panel off.
        painter.setPen(QColor(255, 255, 255, 60));
        painter.setBrush(QColor(0x1e, 0x1e, 0x20, 235));
        // Half a pixel inwards, the line of one pixel falls on whole pixels and isn't cut off at
        // the edge.
        painter.drawRoundedRect(
            QRectF(rect()).adjusted(0.5, 0.5, -0.5, -0.5), cornerRadius, cornerRadius);
        for (const auto* text : { &label, &detailsLabel })
            paintText(painter, *text);
    }

private:
    static void paintText(QPainter& painter, const Text& text)
    {
        painter.setFont(text.font);
        painter.setPen(text.color.value_or(Qt::white));
        painter.drawText(text.frame, Qt::AlignCenter, text.lines);
    }
};

ProgressHUD::ProgressHUD(QWidget* hostView)
    : QWidget(hostView)
    , m_bezelView(new Bezel(this))
    , m_opacity(new QGraphicsOpacityEffect(this))
{
    setVisible(false);
    setGraphicsEffect(m_opacity);
    m_opacity->setOpacity(0);
    m_animation.setDuration(int(animationTime.count()));
    m_animation.setEasingCurve(QEasingCurve::InOutQuad);
    // A child isn't told when its parent is resized, so eventFilter() listens for that.
    if (hostView) {
        resize(hostView->size());
        hostView->installEventFilter(this);
    }
    // Focus can also reach a covered view while the overlay is up, by a click or from code. It is
    // taken back then.
    connect(qApp, &QApplication::focusChanged, this,
        [this](QWidget*, QWidget* view) { takeKeysFrom(view); });
    Appearance::shared()
        .schemes()
        .subscribe([this](ColorScheme) {
            // A change of scheme also drops the colours that a caller has set.
            setLabelColor({});
            setDetailsLabelColor({});
        })
        .disposedBy(m_disposeBag);
}

QWidget* ProgressHUD::bezelView() const { return m_bezelView; }

ProgressHUD* ProgressHUD::showHUD(QWidget* hostView, bool animated)
{
    auto* overlay = new ProgressHUD(hostView);
    overlay->show(animated);
    return overlay;
}

bool ProgressHUD::hideOverlay(QWidget* hostView, bool animated)
{
    auto* overlay = ProgressHUD::overlay(hostView);
    if (!overlay)
        return false;
    // Set before hide(), which may finish at once without an animation and reads the flag then.
    overlay->removeFromSuperViewOnHide = true;
    overlay->hide(animated);
    return true;
}

int ProgressHUD::hideAllOverlays(QWidget* hostView, bool animated)
{
    // Collected before the loop, because a hide without animation can take an overlay out of the
    // host's children at once.
    const auto overlays = allOverlays(hostView);
    for (auto* overlay : overlays) {
        overlay->removeFromSuperViewOnHide = true;
        overlay->hide(animated);
    }
    return int(overlays.size());
}

ProgressHUD* ProgressHUD::overlay(const QWidget* hostView)
{
    const auto overlays = allOverlays(hostView);
    // raise() moves a widget to the end of its parent's children, so the last one lies on top.
    return overlays.isEmpty() ? nullptr : overlays.last();
}

QList<ProgressHUD*> ProgressHUD::allOverlays(const QWidget* hostView)
{
    QList<ProgressHUD*> overlays;
    for (auto* view : hostView->children()) {
        if (auto* overlay = dynamic_cast<ProgressHUD*>(view))
            overlays << overlay;
    }
    return overlays;
}

void ProgressHUD::setMode(ProgressHUDMode mode)
{
    if (mode == m_mode)
        return;
    m_mode = mode;
    rebuildIndicator();
    layOut();
}

void ProgressHUD::setCustomView(QWidget* view)
{
    if (view == m_customView)
        return;
    const QPointer previous = m_customView;
    m_customView = view;
    // Parked here unseen; rebuildIndicator() brings it into the panel if the mode is CustomView.
    if (view && view != m_indicator) {
        view->setParent(this);
        view->hide();
    }
    rebuildIndicator();
    // Without a new view the old one may still be the indicator. It lives on then, until
    // replaceIndicator() deletes it.
    if (previous && previous != m_indicator)
        previous->deleteLater();
    layOut();
}

void ProgressHUD::setProgress(double progress)
{
    // Other indicators ignore the value. It isn't kept, so an indicator that a later mode brings
    // doesn't know it.
    if (auto* round = dynamic_cast<RoundProgressView*>(m_indicator.data()))
        round->setProgress(progress);
    else if (auto* bar = dynamic_cast<BarProgressView*>(m_indicator.data()))
        bar->setProgress(progress);
}

void ProgressHUD::setLabelText(const QString& text)
{
    m_bezelView->label.text = text;
    // The texts are painted and aren't widgets, so a screen reader learns of them from the
    // overlay's name and description.
    setAccessibleName(text);
    layOut();
}

void ProgressHUD::setDetailsLabelText(const QString& text)
{
    m_bezelView->detailsLabel.text = text;
    setAccessibleDescription(text);
    layOut();
}

void ProgressHUD::setLabelFont(const QFont& font)
{
    m_bezelView->label.font = font;
    layOut();
}

void ProgressHUD::setDetailsLabelFont(const QFont& font)
{
    m_bezelView->detailsLabel.font = font;
    layOut();
}

void ProgressHUD::setLabelColor(std::optional<QColor> color)
{
    m_bezelView->label.color = color;
    m_bezelView->update();
}

void ProgressHUD::setDetailsLabelColor(std::optional<QColor> color)
{
    m_bezelView->detailsLabel.color = color;
    m_bezelView->update();
}

void ProgressHUD::setUserInteractionEnabled(bool isEnabled)
{
    // Set first, because takeKeysFrom() reads this attribute and does nothing while clicks pass
    // through.
    setAttribute(Qt::WA_TransparentForMouseEvents, !isEnabled);
    if (isEnabled)
        takeKeysFrom(window()->focusWidget());
    else
        giveKeysBack();
}

bool ProgressHUD::isBelow(const QWidget* view) const
{
    // The host itself and all in it count as covered, except the overlay and its own contents.
    const auto* host = parentWidget();
    return host && view && view != this && !isAncestorOf(view)
        && (view == host || host->isAncestorOf(view));
}

void ProgressHUD::takeKeysFrom(QWidget* view)
{
    const auto letsThrough = testAttribute(Qt::WA_TransparentForMouseEvents);
    // Another overlay keeps the focus: two on one host would otherwise take it from each other
    // again and again.
    if (!m_coversKeys || letsThrough || !isBelow(view) || dynamic_cast<ProgressHUD*>(view))
        return;
    // Remembered for giveKeysBack(). setFocus() reports a change of focus once more, now with the
    // overlay itself, which isBelow() turns down.
    m_viewWithKeys = view;
    setFocus(Qt::OtherFocusReason);
}

void ProgressHUD::giveKeysBack()
{
    // Forgotten in any case. If the focus has gone elsewhere meanwhile, it stays there.
    const auto view = std::exchange(m_viewWithKeys, nullptr);
    if (window()->focusWidget() != this)
        return;
    if (view)
        view->setFocus(Qt::OtherFocusReason);
    else
        clearFocus();
}

bool ProgressHUD::focusNextPrevChild(bool next)
{
    // Tab walks along the window's focus chain past all that is covered, disabled, hidden or not
    // meant for Tab. Arriving at the overlay again means that there is nowhere to go.
    auto* view = static_cast<QWidget*>(this);
    do {
        view = next ? view->nextInFocusChain() : view->previousInFocusChain();
    } while (view != this
        && (isBelow(view) || !(view->focusPolicy() & Qt::TabFocus) || !view->isEnabled()
            || !view->isVisibleTo(window())));
    if (view == this)
        return false;
    view->setFocus(next ? Qt::TabFocusReason : Qt::BacktabFocusReason);
    return true;
}

void ProgressHUD::rebuildIndicator()
{
    switch (m_mode) {
    case ProgressHUDMode::Indeterminate: {
        // show() comes here, too; a spinner that is already there keeps running.
        if (dynamic_cast<SpinningProgressView*>(m_indicator.data()))
            return;
        auto* spinner = new SpinningProgressView({ spinSize, spinSize });
        spinner->startAnimation();
        return replaceIndicator(spinner);
    }
    case ProgressHUDMode::Determinate:
    case ProgressHUDMode::AnnularDeterminate: {
        auto* round = dynamic_cast<RoundProgressView*>(m_indicator.data());
        if (!round) {
            round = new RoundProgressView({ spinSize, spinSize });
            replaceIndicator(round);
        }
        if (m_mode == ProgressHUDMode::AnnularDeterminate)
            round->setAnnular(true);
        return;
    }
    case ProgressHUDMode::DeterminateHorizontalBar: return replaceIndicator(new BarProgressView);
    case ProgressHUDMode::CustomView:
        if (m_customView && m_customView != m_indicator)
            replaceIndicator(m_customView);
        return;
    case ProgressHUDMode::Text: return replaceIndicator(nullptr);
    }
}

void ProgressHUD::replaceIndicator(QWidget* indicator)
{
    if (m_indicator && m_indicator == m_customView) {
        // Another mode may return to it.
        m_customView->setParent(this);
        m_customView->hide();
    } else if (m_indicator) {
        m_indicator->hide();
        m_indicator->deleteLater();
    }
    m_indicator = indicator;
    if (indicator) {
        // setParent() hides a widget, so it has to be shown again.
        indicator->setParent(m_bezelView);
        indicator->show();
    }
}

ProgressHUD::Frames ProgressHUD::frames(const QSize& host, const Contents& contents)
{
    // Works on sizes alone. In a host of 400 x 300 with a margin of 20, an indicator of 37 x 37
    // and a label of 80 x 17 make a content of 90 x 58 (37 + 4 + 17 high). The panel is then 130 x
    // 98 and lies at (135, 101).
    const auto margin = contents.margin;
    // One margin on each side outside the panel and one on each side within it.
    const auto widest = host.width() - 4 * margin;
    const auto textSize = [&](const QSize& text) {
        return text.isEmpty() ? QSize(std::min(0, widest), 0)
                              : QSize(std::min(text.width() + textPadding, widest), text.height());
    };
    const auto indicator = contents.indicator.isEmpty()
        ? QSize(std::min(0, widest), 0)
        : QSize(std::min(contents.indicator.width(), widest), contents.indicator.height());
    const auto label = textSize(contents.label);
    const auto details = textSize(contents.detailsLabel);

    // The gap comes only between two parts that are both there.
    const auto labelTop
        = indicator.height() + (indicator.height() > 0 && label.height() > 0 ? lineSpacing : 0);
    const auto aboveDetails = labelTop + label.height();
    const auto detailsTop
        = aboveDetails + (aboveDetails > 0 && details.height() > 0 ? lineSpacing : 0);
    // In a host narrower than four margins the widths above are negative; the 0 keeps the content
    // from following them.
    const QSize content(std::max({ 0, indicator.width(), label.width(), details.width() }),
        detailsTop + details.height());
    const auto filled = content + QSize(2 * margin, 2 * margin);

    auto bezel = filled;
    if (contents.isSquare) {
        // A side grows only if the host still has a margin around it. 130 x 98 becomes 130 x 130
        // in a host 300 high, but keeps its height in one of 160, where only 120 are free.
        const auto side = std::max(filled.width(), filled.height());
        if (side <= host.width() - 2 * margin)
            bezel.setWidth(side);
        if (side <= host.height() - 2 * margin)
            bezel.setHeight(side);
    }
    bezel = bezel.expandedTo(contents.minSize);

    // A panel that was enlarged keeps its contents where they are, at the bottom left.
    const auto top = margin + bezel.height() - filled.height();
    const auto place = [&](int y, const QSize& size) {
        return QRect(QPoint(centered(filled.width(), size.width()), top + y), size);
    };
    // Measured from the host's lower edge, so a positive vertical offset moves the panel down.
    const auto bottom = centered(host.height(), bezel.height()) - contents.offset.y();
    return {
        .bezel = QRect(QPoint(centered(host.width(), bezel.width()) + contents.offset.x(),
                           host.height() - bottom - bezel.height()),
            bezel),
        .indicator = place(0, indicator),
        .label = place(labelTop, label),
        .detailsLabel = place(detailsTop, details),
    };
}

void ProgressHUD::layOut()
{
    const auto* host = parentWidget();
    if (!host)
        return;
    setGeometry(host->rect());
    auto& bezel = *m_bezelView;
    // frames() adds the padding again: in a host of 400 with a margin of 20 the texts wrap at 310
    // and get frames of up to 320.
    const auto widest = std::max(0, width() - 4 * margin - textPadding);
    const auto frames = ProgressHUD::frames(size(),
        {
            .indicator = m_indicator ? m_indicator->size() : QSize(),
            .label = bezel.label.wrapped(widest),
            .detailsLabel = bezel.detailsLabel.wrapped(widest),
            .margin = margin,
            .offset = offset,
            .minSize = minSize,
            .isSquare = isSquare,
        });
    // The radius, like the margin, the offset and the minimum size, is read only during a layout,
    // so a change of it shows with the next one.
    bezel.cornerRadius = cornerRadius;
    bezel.setGeometry(frames.bezel);
    bezel.label.frame = frames.label;
    bezel.detailsLabel.frame = frames.detailsLabel;
    if (m_indicator)
        m_indicator->move(frames.indicator.topLeft());
    bezel.update();
    update();
}

void ProgressHUD::show(bool animated)
{
    rebuildIndicator();
    m_useAnimation = animated;
    if (graceTime == 0ms)
        return beginShowing(animated);
    // A task that ends within the grace time has cleared taskInProgress by then, and nothing
    // appears.
    QTimer::singleShot(graceTime, this, [this] {
        if (taskInProgress)
            beginShowing(m_useAnimation);
    });
}

void ProgressHUD::beginShowing(bool animated)
{
    m_showStarted = steady_clock::now();
    layOut();
    raise();
    setVisible(true);
    // takeKeysFrom() does nothing before this is set.
    m_coversKeys = true;
    takeKeysFrom(window()->focusWidget());
    if (!animated) {
        // stop() doesn't emit finished(), so what that handler would put in order is done here.
        m_animation.stop();
        m_scale = 1;
        m_zoomedBezel = {};
        m_bezelView->show();
        m_opacity->setOpacity(1);
        // An effect costs a picture of the whole view at each painting.
        m_opacity->setEnabled(false);
        return;
    }
    // Where the zoom begins; it ends at 1. ZoomOut shrinks from one and a half times the size,
    // ZoomIn grows from half of it.
    m_scale = animationType == ProgressHUDAnimation::ZoomOut ? 1.5
        : animationType == ProgressHUDAnimation::ZoomIn      ? 0.5
                                                             : 1;
    animate(1, 1);
}

void ProgressHUD::hide(bool animated)
{
    m_useAnimation = animated;
    cancelDelayedHide();
    // What is missing from the minimum time: 200 ms of 500 leave 300. Rounding up keeps the timer
    // from firing a fraction too early. An overlay that hasn't come up yet needn't wait.
    const auto shownLongEnough = m_showStarted ? std::chrono::ceil<std::chrono::milliseconds>(
                                     *m_showStarted + minShowTime - steady_clock::now())
                                               : 0ms;
    if (minShowTime > 0ms && shownLongEnough > 0ms)
        QTimer::singleShot(shownLongEnough, this, [this] { beginHiding(m_useAnimation); });
    else
        beginHiding(animated);
}

void ProgressHUD::hide(bool animated, std::chrono::milliseconds delay)
{
    // The timer isn't stopped when the hide is called off. It compares the number from its start
    // with the present one and does nothing if they differ.
    QTimer::singleShot(delay, this, [this, animated, number = m_delayedHides] {
        if (number != m_delayedHides)
            return;
        cancelDelayedHide();
        if (const auto listener = delegate.lock())
            listener->overlayDelayedHideDue(*this);
        hide(animated);
    });
}

void ProgressHUD::beginHiding(bool animated)
{
    cancelDelayedHide();
    // Also false for a second hide during the fade, which therefore finishes at once.
    const auto isShown = m_showStarted.has_value();
    m_showStarted.reset();
    if (!animated || !isShown) {
        m_animation.stop();
        return finishHiding();
    }
    // The zoom goes on in the direction in which it came: ZoomIn grows beyond the full size,
    // ZoomOut shrinks below it.
    const auto scale = animationType == ProgressHUDAnimation::ZoomOut ? 0.5
        : animationType == ProgressHUDAnimation::ZoomIn               ? 1.5
                                                                      : 1;
    animate(0, scale, [this] { finishHiding(); });
}

void ProgressHUD::finishHiding()
{
    m_isFinished = true;
    m_opacity->setEnabled(true);
    m_opacity->setOpacity(0);
    // Cleared first, or the returning focus would be taken again at once. The focus goes back
    // before the overlay is hidden, as hiding would move it elsewhere.
    m_coversKeys = false;
    giveKeysBack();
    setVisible(false);
    if (removeFromSuperViewOnHide) {
        if (auto* host = parentWidget())
            host->removeEventFilter(this);
        // From here on overlay() no longer finds it. deleteLater() waits for the event loop, so
        // the calls below still have a living object.
        setParent(nullptr);
        deleteLater();
    }
    // The completion may delete the overlay. It is taken out of its member before it runs, so it
    // runs once and may set another.
    const QPointer self(this);
    if (const auto completion = std::exchange(completionBlock, {}))
        completion();
    if (!self)
        return;
    if (const auto listener = delegate.lock())
        listener->overlayDidHide(*this);
}

void ProgressHUD::animate(double opacity, double scale, std::function<void()> completion)
{
    m_animation.stop();
    // Drops the handlers of an interrupted animation: a show during the fade-out must not end in
    // finishHiding().
    m_animation.disconnect(this);
    m_opacity->setEnabled(true);

    const auto zooms = m_scale != 1 || scale != 1;
    m_bezelView->show();
    if (zooms) {
        // The widget itself can't be scaled, so paintEvent() draws a picture of it while it is
        // hidden. It has to be visible again before the picture is taken.
        m_zoomedBezel = m_bezelView->grab();
        m_bezelView->hide();
    }
    // Starting from the present opacity avoids a jump: a hide at 0.6 passes 0.3 halfway.
    const auto fromOpacity = m_opacity->opacity();
    const auto fromScale = m_scale;
    connect(&m_animation, &QVariantAnimation::valueChanged, this, [=, this](const QVariant& value) {
        const auto part = value.toDouble();
        m_opacity->setOpacity(std::lerp(fromOpacity, opacity, part));
        m_scale = std::lerp(fromScale, scale, part);
        update();
    });
    // The completion comes last, when the panel is in order again, because it may give up the
    // overlay.
    connect(&m_animation, &QVariantAnimation::finished, this, [this, completion] {
        m_zoomedBezel = {};
        m_scale = 1;
        m_bezelView->show();
        m_opacity->setEnabled(m_opacity->opacity() < 1);
        if (completion)
            completion();
    });
    m_animation.setStartValue(0.0);
    m_animation.setEndValue(1.0);
    m_animation.start();
}

void ProgressHUD::runTaskWhileShown(bool animated, std::function<void()> task,
    std::function<void()> completion, const std::function<void(std::function<void()>)>& queue)
{
    // Set before the task is handed over, since the queue may run it at once.
    taskInProgress = true;
    completionBlock = std::move(completion);
    queue([overlay = QPointer(this), task = std::move(task)] {
        task();
        // The task may outlive the overlay, so the pointer is looked at only here, back on the
        // main queue.
        MainQueue::post([overlay] {
            if (overlay)
                overlay->endTask();
        });
    });
    show(animated);
}

void ProgressHUD::endTask()
{
    taskInProgress = false;
    hide(m_useAnimation);
}

bool ProgressHUD::eventFilter(QObject* watched, QEvent* event)
{
    if (watched == parentWidget() && event->type() == QEvent::Resize)
        layOut();
    return QWidget::eventFilter(watched, event);
}

void ProgressHUD::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    if (dimBackground) {
        // Clear in the middle and darkest at a distance equal to the shorter side. In a host of
        // 400 x 300 a corner is 250 away and gets 250/300 of the darkness.
        QRadialGradient shade(QRectF(rect()).center(), std::min(width(), height()));
        shade.setColorAt(0, Qt::transparent);
        shade.setColorAt(1, QColor(0, 0, 0, 191));
        painter.fillRect(rect(), shade);
    }
    if (m_zoomedBezel.isNull())
        return;
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    const QRectF bezel = m_bezelView->geometry();
    // Zoomed about its centre: 130 x 98 at 1.5 is drawn as 195 x 147.
    QRectF zoomed(QPointF(), bezel.size() * m_scale);
    zoomed.moveCenter(bezel.center());
    painter.drawPixmap(zoomed, m_zoomedBezel, m_zoomedBezel.rect());
}

void ProgressHUD::mousePressEvent(QMouseEvent* event)
{
    if (m_isFinished)
        return event->ignore();
    // The event stays accepted, so the host doesn't get the click.
    if (!dismissible)
        return;
    // Posted, so that the overlay doesn't go away while its press is still being handled, and the
    // delegate hears of the click first.
    MainQueue::post(this, [this] { endTask(); });
    if (const auto listener = delegate.lock())
        listener->overlayWasClicked(*this);
}
