#pragma once

#include <QTabBar>

/// A row of segments of the same width, of which one is selected. Whoever follows
/// `currentChanged` hears of segments that are added and selected by the program, too.
class SegmentedControl : public QTabBar {
    Q_OBJECT
public:
    explicit SegmentedControl(const QStringList& titles = {}, QWidget* parent = nullptr);

    void setTitles(const QStringList& titles);

protected:
    QSize tabSizeHint(int index) const override;
    QSize minimumTabSizeHint(int index) const override;
    void paintEvent(QPaintEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    void paintSegment(QPainter& painter, int index) const;
};
