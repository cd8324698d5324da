#include "Common/Views/ExpandCollapseButton.h"

#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Look/ScreenReader.h"
#include "Platform/Desktop/Look/SymbolIcon.h"

#include <QTreeView>

namespace {

/// Whether the user sees a group that is open, or one that is closed.
bool showsGroup(const QTreeView& outline, bool isOpen, const QModelIndex& parent = {})
{
    const auto* model = outline.model();
    for (int position = 0; position < model->rowCount(parent); ++position) {
        const auto row = model->index(position, 0, parent);
        if (!model->hasChildren(row))
            continue;
        const bool isRowOpen = outline.isExpanded(row);
        if (isRowOpen == isOpen || (isRowOpen && showsGroup(outline, isOpen, row)))
            return true;
    }
    return false;
}

}

ExpandCollapseButton::ExpandCollapseButton(QTreeView& outline)
    : m_outline(outline)
{
    setFixedSize(28, 22);
    setAutoRaise(true);
    showState();
    connect(this, &QToolButton::clicked, this, &ExpandCollapseButton::toggle);
    for (auto change : { &QTreeView::expanded, &QTreeView::collapsed })
        connect(&outline, change, this, &ExpandCollapseButton::followGroups);
}

void ExpandCollapseButton::expandAll()
{
    m_isAllExpanded = true;
    m_outline.expandAll();
    showState();
}

void ExpandCollapseButton::followGroups()
{
    // The user has opened or closed the last one by hand, and the next click would do nothing.
    if (showsGroup(m_outline, m_isAllExpanded))
        return;
    m_isAllExpanded = !m_isAllExpanded;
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
    // People lost their place in long menus. In the middle, a group also shows what is in it.
    m_outline.scrollTo(m_outline.currentIndex(), QTreeView::PositionAtCenter);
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
