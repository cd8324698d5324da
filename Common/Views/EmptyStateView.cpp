/*
 * Stacks symbol, title, advice and added controls in one column, and centres that column's block
 * between two equal stretches. The block's minimum height, not its contents, decides how far the
 * symbol lies above the middle.
 */
#include "Common/Views/EmptyStateView.h"

#include "Common/Views/Label.h"
#include "Platform/Desktop/Look/IconView.h"
#include "Platform/Desktop/Look/SymbolIcon.h"

#include <QVBoxLayout>

namespace {

constexpr int symbolSize = 28;

}

EmptyStateView::EmptyStateView(int rise, QWidget* parent)
    : QWidget(parent)
    , m_icon(new IconView({}, symbolSize))
    , m_title(new Label({}, 13, QFont::Normal, SystemColor::SecondaryLabel))
    , m_advice(new Label({}, 11, QFont::Normal, SystemColor::TertiaryLabel))
{
    // The block lies in the middle, and the symbol at its top.
    auto* block = new QWidget;
    // With a rise of 40 the block is 108 high. Its middle is at 54 and the symbol's at 14, which
    // is 40 higher. Contents that need more height make the block grow and lift the symbol
    // further.
    block->setMinimumHeight(2 * rise + symbolSize);
    m_column = new QVBoxLayout(block);
    m_column->setContentsMargins(0, 0, 0, 0);
    m_column->setSpacing(0);
    m_column->addWidget(m_icon, 0, Qt::AlignHCenter);
    m_column->addSpacing(12);
    m_column->addWidget(m_title);
    m_column->addSpacing(4);
    m_column->addWidget(m_advice);
    // Keeps the contents at the top of the block. It must stay the last item, since `addControl`
    // counts on it.
    m_column->addStretch();
    for (auto* label : { m_title, m_advice }) {
        label->setAlignment(Qt::AlignHCenter);
        label->setWordWrap(true);
    }

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(20, 0, 20, 0);
    layout->addStretch(1);
    layout->addWidget(block);
    layout->addStretch(1);
}

void EmptyStateView::setMessage(const QString& symbol, const QString& title, const QString& advice)
{
    m_icon->setIcon(symbolIcon(symbol, SystemColor::TertiaryLabel, Symbols::Weight::Light));
    m_title->setText(title);
    m_advice->setText(advice);
    m_advice->setVisible(!advice.isEmpty());
}

void EmptyStateView::addControl(QWidget* control)
{
    // The gap takes the place of the stretch and the control follows it, so the stretch is last
    // again and a further control lands below this one.
    const int beforeStretch = m_column->count() - 1;
    m_column->insertSpacing(beforeStretch, 12);
    m_column->insertWidget(beforeStretch + 1, control, 0, Qt::AlignHCenter);
}
