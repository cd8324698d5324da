#include "Features/MenuEditor/Views/Inspector/EmptyInspectorView.h"

#include "Common/Views/Label.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/IconView.h"
#include "Platform/Desktop/SymbolIcon.h"

#include <QVBoxLayout>

namespace {

constexpr int symbolSize = 28;
/// The symbol's middle lies this far above that of the pane.
constexpr int rise = 30;

}

EmptyInspectorView::EmptyInspectorView(QWidget* parent)
    : BaseView(parent)
{
    const auto symbol = symbolIcon(QStringLiteral("doc.text.magnifyingglass"),
        SystemColor::TertiaryLabel, Symbols::Weight::Light);
    auto* sentence = makeLabel(localized("选中菜单项后在此编辑属性"), 13);
    sentence->setTextColor(SystemColor::SecondaryLabel);
    sentence->setAlignment(Qt::AlignHCenter);
    sentence->setWordWrap(true);

    auto* column = new QVBoxLayout;
    column->setSpacing(12);
    column->addWidget(new IconView(symbol, symbolSize), 0, Qt::AlignHCenter);
    column->addWidget(sentence);
    column->addStretch();
    auto* block = new QWidget;
    block->setLayout(column);
    column->setContentsMargins(0, 0, 0, 0);
    block->setFixedHeight(2 * rise + symbolSize);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(16, 0, 16, 0);
    layout->addStretch();
    layout->addWidget(block);
    layout->addStretch();
}
