#pragma once

#include <QWidget>

/// Lays its views out from left to right and wraps them into lines. Its height follows the lines.
class FlowStackView : public QWidget {
    Q_OBJECT
public:
    explicit FlowStackView(const QList<QWidget*>& views, QWidget* parent = nullptr);

    int interitemSpacing = 8;
    int lineSpacing = 8;

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;
    bool hasHeightForWidth() const override { return true; }
    int heightForWidth(int width) const override;

protected:
    bool event(QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    /// Where each view lies in this width, and below them the height of all lines.
    struct Lines {
        QList<QRect> frames;
        int height = 0;
    };
    Lines linesFor(int width) const;
    void layOut();

    QList<QWidget*> m_managedViews;
    int m_computedHeight = 0;
};
