#pragma once

#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Desktop/Look/SystemColor.h"

#include <QLabel>

/// A text in a system colour. Markup in it is shown as it is written.
class Label : public QLabel {
    Q_OBJECT
public:
    explicit Label(const QString& text = {}, double fontSize = 13,
        QFont::Weight weight = QFont::Normal, SystemColor color = SystemColor::Label);

    SystemColor textColor() const { return m_textColor; }
    void setTextColor(SystemColor color);
    /// One line that ends in "…" where there is no room for all of it.
    void setElided(bool isElided);

    QSize minimumSizeHint() const override;

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    void applyTextColor();

    SystemColor m_textColor;
    bool m_isElided = false;
    DisposeBag m_disposeBag;
};
