#pragma once

#include <QWidget>

/// A thin line across the width.
class SeparatorLine : public QWidget {
    Q_OBJECT
public:
    SeparatorLine() { setFixedHeight(1); }

protected:
    void paintEvent(QPaintEvent* event) override;
};
