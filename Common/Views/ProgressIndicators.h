#pragma once

#include <array>
#include <QColor>
#include <QTimer>
#include <QWidget>
#include <thread>

/// A fraction as a disc that fills clockwise, or as a ring.
class RoundProgressView : public QWidget {
public:
    explicit RoundProgressView(const QSize& size, QWidget* parent = nullptr);

    double progress() const { return m_progress; }
    void setProgress(double progress);
    /// The outline of the disc, and what is filled of the ring.
    void setProgressTintColor(const QColor& color);
    void setBackgroundTintColor(const QColor& color);
    bool isAnnular() const { return m_isAnnular; }
    void setAnnular(bool isAnnular);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    void paintPie(QPainter& painter) const;
    void paintRing(QPainter& painter) const;

    double m_progress = 0;
    QColor m_progressTintColor = Qt::white;
    QColor m_backgroundTintColor = QColor::fromRgbF(1, 1, 1, 0.1F);
    bool m_isAnnular = false;
};

/// A fraction as a bar with round ends.
class BarProgressView : public QWidget {
public:
    explicit BarProgressView(QWidget* parent = nullptr);

    double progress() const { return m_progress; }
    void setProgress(double progress);
    void setLineColor(const QColor& color);
    void setProgressRemainingColor(const QColor& color);
    void setProgressColor(const QColor& color);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    double m_progress = 0;
    QColor m_lineColor = Qt::white;
    QColor m_progressRemainingColor = Qt::transparent;
    QColor m_progressColor = Qt::white;
};

/// Work without a known end: twelve fins that light up one after the other.
///
/// A spinner that is started before it has a parent begins when it gets one. Taken out of its
/// parent it stops for good.
class SpinningProgressView : public QWidget {
public:
    static constexpr int finCount = 12;

    explicit SpinningProgressView(const QSize& size, QWidget* parent = nullptr);

    void startAnimation();
    /// Lets the fins fade first.
    void stopAnimation();
    bool isAnimating() const { return m_isAnimating; }
    bool isFadingOut() const { return m_isFadingOut; }

    QColor color() const { return m_color; }
    void setColor(const QColor& color);
    /// Keeps the beat on a thread of its own, which a busy timer queue can't delay.
    void setUsesThreadedAnimation(bool usesThread);
    /// Hides the spinner while it stands still.
    void setDisplayedWhenStopped(bool isDisplayed);

    /// One step of the animation.
    void updateFrame();
    /// How strongly each fin shows, from 0 to 1.
    const std::array<double, finCount>& finAlphas() const { return m_finAlphas; }

protected:
    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void startAnimationNow();
    void stopAnimationNow();
    /// Nobody sees the steps of a hidden spinner.
    void runWhileVisible();
    void stopBeat();
    double floorAlpha() const { return m_isDisplayedWhenStopped ? 0.15 : 0.01; }

    QColor m_color = Qt::white;
    bool m_usesThreadedAnimation = false;
    bool m_isDisplayedWhenStopped = true;
    bool m_isAnimating = false;
    bool m_isFadingOut = false;
    int m_position = 0;
    std::array<double, finCount> m_finAlphas;
    QTimer m_animationTimer;
    std::jthread m_animationThread;
};
