#include "Common/Views/BadgeView.h"

#include "Common/Views/Label.h"

#include <QVBoxLayout>

BadgeView::BadgeView(QWidget* parent)
    : TintedBackgroundView(parent)
    , m_label(new Label({}, 11))
{
    setTintColor(SystemColor::SecondaryLabel);
    setCornerRadius(4);
    m_label->setAlignment(Qt::AlignCenter);
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(6, 2, 6, 2);
    layout->addWidget(m_label);
}

void BadgeView::setText(const QString& text) { m_label->setText(text); }
