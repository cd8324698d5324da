/*
 * Stacks an icon, a title and a wrapped sentence in one column with stretches above and below.
 */
#include "Common/Views/MessageView.h"

#include "Common/Views/Label.h"
#include "Platform/Desktop/IconView.h"

#include <QVBoxLayout>

MessageView::MessageView(
    const QIcon& picture, const QString& title, const QString& sentence, QWidget* parent)
    : QWidget(parent)
{
    auto* text = new Label(sentence, 13, QFont::Normal, SystemColor::SecondaryLabel);
    text->setWordWrap(true);
    text->setAlignment(Qt::AlignHCenter);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(40, 20, 40, 20);
    layout->setSpacing(0);
    // With the stretch of 5 below, 90 spare pixels are split into 40 and 50.
    layout->addStretch(4);
    layout->addWidget(new IconView(picture, 64), 0, Qt::AlignHCenter);
    layout->addSpacing(16);
    layout->addWidget(new Label(title, 18, QFont::DemiBold), 0, Qt::AlignHCenter);
    layout->addSpacing(6);
    // Added without an alignment, so that it gets the full width to wrap in.
    layout->addWidget(text);
    // A little above the middle looks centred.
    layout->addStretch(5);
}
