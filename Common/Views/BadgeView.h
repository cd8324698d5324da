#pragma once

#include "Common/Views/TintedBackgroundView.h"

/// A short text on a tinted ground with soft corners. One that doesn't fit loses its middle.
class BadgeView : public TintedBackgroundView {
    Q_OBJECT
public:
    explicit BadgeView(QWidget* parent = nullptr);

    void setText(const QString& text);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QString m_text;
};
