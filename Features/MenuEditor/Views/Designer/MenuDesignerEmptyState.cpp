/*
 * Builds a column of an icon and two texts, which is blank at first. Both public methods choose a
 * symbol and a pair of texts and pass them to the private show(), which fills the widgets and
 * makes the whole visible. Nothing here hides it again: that is left to its owner.
 */
#include "Features/MenuEditor/Views/Designer/MenuDesignerEmptyState.h"

#include "Common/Views/Label.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/IconView.h"
#include "Platform/Desktop/SymbolIcon.h"

#include <QVBoxLayout>

MenuDesignerEmptyState::MenuDesignerEmptyState(QWidget* parent)
    : QWidget(parent)
    , m_icon(new IconView({}, 28))
    , m_title(new Label({}, 13, QFont::Normal, SystemColor::SecondaryLabel))
    , m_advice(new Label({}, 11, QFont::Normal, SystemColor::TertiaryLabel))
{
    setAttribute(Qt::WA_TransparentForMouseEvents);
    for (auto* label : { m_title, m_advice }) {
        label->setAlignment(Qt::AlignHCenter);
        label->setWordWrap(true);
    }
    auto* layout = new QVBoxLayout(this);
    // A little above the middle looks centred.
    layout->setContentsMargins(20, 0, 20, 14);
    layout->setSpacing(0);
    // The two stretches share the free height equally; as the bottom margin takes 14 and the top
    // one nothing, the column sits 7 above the true middle.
    layout->addStretch();
    layout->addWidget(m_icon, 0, Qt::AlignHCenter);
    layout->addSpacing(12);
    layout->addWidget(m_title);
    layout->addSpacing(4);
    layout->addWidget(m_advice);
    layout->addStretch();
}

void MenuDesignerEmptyState::showEmptyMenu()
{
    show("plus.rectangle.on.folder", localized("从左侧模板库拖入菜单项"),
        localized("或右键此处添加新菜单项"));
}

void MenuDesignerEmptyState::showNoMatch()
{
    show("magnifyingglass", localized("没有匹配的菜单"), localized("试试其它关键词"));
}

// This name hides QWidget::show(), hence setVisible() at the end.
void MenuDesignerEmptyState::show(
    const QString& symbol, const QString& title, const QString& advice)
{
    m_icon->setIcon(symbolIcon(symbol, SystemColor::TertiaryLabel, Symbols::Weight::Light));
    m_title->setText(title);
    m_advice->setText(advice);
    setVisible(true);
}
