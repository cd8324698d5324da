#pragma once

#include "Platform/Desktop/Look/SystemColor.h"

#include <QWidget>

/// A plain view on a translucent tint.
class TintedBackgroundView : public QWidget {
    Q_OBJECT
public:
    explicit TintedBackgroundView(QWidget* parent = nullptr);

    SystemColor tintColor() const { return m_tintColor; }
    void setTintColor(SystemColor color);
    /// Replaces the alpha of the colour.
    double tintAlpha() const { return m_tintAlpha; }
    void setTintAlpha(double alpha);

protected:
    void setCornerRadius(double radius);
    void paintEvent(QPaintEvent* event) override;

private:
    SystemColor m_tintColor = SystemColor::Orange;
    double m_tintAlpha = 0.12;
    double m_cornerRadius = 0;
};
