#include "Common/Views/ExpandCollapseButton.h"

#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Look/ScreenReader.h"
#include "Platform/Desktop/Look/SymbolIcon.h"

#include <QTreeView>

ExpandCollapseButton::ExpandCollapseButton(QTreeView& outline)
    : m_outline(outline)
{
    setFixedSize(28, 22);
    setAutoRaise(true);
    showState();
    connect(this, &QToolButton::clicked, this, &ExpandCollapseButton::toggle);
}

void ExpandCollapseButton::expandAll()
{
    m_outline.expandAll();
    m_isAllExpanded = true;
    showState();
}

void ExpandCollapseButton::toggle()
{
    if (m_isAllExpanded) {
        m_outline.collapseAll();
        m_isAllExpanded = false;
        showState();
    } else {
        expandAll();
    }
    sayChangedControl(*this);
}

void ExpandCollapseButton::showState()
{
    const auto* symbol = m_isAllExpanded ? "chevron.down.circle" : "chevron.right.circle";
    const auto title = m_isAllExpanded ? localized("收起全部") : localized("展开全部");
    setIcon(symbolIcon(symbol, SystemColor::Label, Symbols::Weight::Light));
    setToolTip(title);
    setAccessibleName(title);
    setAccessibleDescription(m_outline.accessibleName());
}
