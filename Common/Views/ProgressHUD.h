#pragma once

#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Queues/GlobalQueue.h"

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <QColor>
#include <QPointer>
#include <QVariantAnimation>
#include <QWidget>

class QGraphicsOpacityEffect;

enum class ProgressHUDMode {
    Indeterminate,
    Determinate,
    DeterminateHorizontalBar,
    AnnularDeterminate,
    CustomView,
    Text,
};

enum class ProgressHUDAnimation { Fade, ZoomOut, ZoomIn };

class ProgressHUD;

class ProgressHUDDelegate {
public:
    virtual ~ProgressHUDDelegate() = default;

    virtual void overlayDidHide(ProgressHUD&) { }
    /// A hide that was asked for with a delay begins now.
    virtual void overlayDelayedHideDue(ProgressHUD&) { }
    virtual void overlayWasClicked(ProgressHUD&) { }
};

/// Lies over a view and shows in its middle that work is under way. Clicks and keys don't reach the
/// view meanwhile.
///
/// ```
/// auto* overlay = ProgressHUD::showHUD(window, true);
/// overlay->setLabelText(localized("加载中..."));
/// overlay->hide(true);
/// ```
class ProgressHUD : public QWidget {
public:
    explicit ProgressHUD(QWidget* hostView);

    static ProgressHUD* showHUD(QWidget* hostView, bool animated);
    /// Hides the topmost overlay and removes it; false without one.
    static bool hideOverlay(QWidget* hostView, bool animated);
    static int hideAllOverlays(QWidget* hostView, bool animated);
    static ProgressHUD* overlay(const QWidget* hostView);
    static QList<ProgressHUD*> allOverlays(const QWidget* hostView);

    void show(bool animated);
    void hide(bool animated);
    void hide(bool animated, std::chrono::milliseconds delay);
    /// Shows the overlay while the task runs on the queue, the global one by default.
    void runTaskWhileShown(bool animated, std::function<void()> task,
        std::function<void()> completion = {},
        const std::function<void(std::function<void()>)>& queue = &GlobalQueue::post);

    ProgressHUDMode mode() const { return m_mode; }
    void setMode(ProgressHUDMode mode);
    /// The indicator of the mode of that name. The overlay takes the view over.
    void setCustomView(QWidget* view);
    /// From 0 to 1.
    void setProgress(double progress);
    void setLabelText(const QString& text);
    void setDetailsLabelText(const QString& text);
    void setLabelFont(const QFont& font);
    void setDetailsLabelFont(const QFont& font);
    /// White without one, and again after the desktop has changed its colours.
    void setLabelColor(std::optional<QColor> color);
    void setDetailsLabelColor(std::optional<QColor> color);
    /// Without it, clicks and keys reach the views below.
    void setUserInteractionEnabled(bool isEnabled);

    // These take effect the next time the overlay is shown or laid out.
    ProgressHUDAnimation animationType = ProgressHUDAnimation::Fade;
    std::weak_ptr<ProgressHUDDelegate> delegate;
    /// Runs once when the overlay has hidden.
    std::function<void()> completionBlock;
    /// From the centre; a positive y moves down.
    QPoint offset;
    int spinSize = 60;
    int margin = 20;
    int cornerRadius = 10;
    /// Darkens the view, most of all in its corners.
    bool dimBackground = false;
    /// A click hides the overlay.
    bool dismissible = false;
    /// Work that ends sooner never shows the overlay. Only `taskInProgress` lets it appear then.
    std::chrono::milliseconds graceTime { 0 };
    std::chrono::milliseconds minShowTime { 0 };
    bool taskInProgress = false;
    bool removeFromSuperViewOnHide = false;
    QSize minSize;
    bool isSquare = false;

    /// True from the first time that it has hidden.
    bool isFinished() const { return m_isFinished; }
    QWidget* indicator() const { return m_indicator; }
    /// The panel in the middle.
    QWidget* bezelView() const;

    /// What lies in the panel, and how the panel is to be.
    struct Contents {
        QSize indicator;
        QSize label;
        QSize detailsLabel;
        int margin = 20;
        QPoint offset = {};
        QSize minSize = {};
        bool isSquare = false;
    };
    struct Frames {
        QRect bezel;
        // Within the bezel.
        QRect indicator;
        QRect label;
        QRect detailsLabel;
    };
    static Frames frames(const QSize& host, const Contents& contents);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent*) override { }
    void keyReleaseEvent(QKeyEvent*) override { }
    /// Past all that lies below.
    bool focusNextPrevChild(bool next) override;

private:
    class Bezel;

    void rebuildIndicator();
    void replaceIndicator(QWidget* indicator);
    void layOut();

    void beginShowing(bool animated);
    void beginHiding(bool animated);
    void finishHiding();
    void endTask();
    void animate(double opacity, double scale, std::function<void()> completion = {});
    bool isBelow(const QWidget* view) const;
    /// The view below that had the keys gets them back afterwards.
    void takeKeysFrom(QWidget* view);
    void giveKeysBack();
    void cancelDelayedHide() { ++m_delayedHides; }

    Bezel* m_bezelView;
    QPointer<QWidget> m_indicator;
    QPointer<QWidget> m_customView;
    bool m_coversKeys = false;
    QPointer<QWidget> m_viewWithKeys;
    ProgressHUDMode m_mode = ProgressHUDMode::Indeterminate;

    QGraphicsOpacityEffect* m_opacity;
    QVariantAnimation m_animation;
    /// The panel as a picture, while it zooms.
    QPixmap m_zoomedBezel;
    double m_scale = 1;

    std::optional<std::chrono::steady_clock::time_point> m_showStarted;
    /// A delayed hide counts only while this number stays the same.
    int m_delayedHides = 0;
    bool m_useAnimation = false;
    bool m_isFinished = false;
    DisposeBag m_disposeBag;
};
