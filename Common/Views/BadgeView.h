#pragma once

#include "Common/Views/TintedBackgroundView.h"

class Label;

/// A short text on a tinted ground with soft corners.
class BadgeView : public TintedBackgroundView {
    Q_OBJECT
public:
    explicit BadgeView(QWidget* parent = nullptr);

    void setText(const QString& text);

private:
    Label* m_label;
};
