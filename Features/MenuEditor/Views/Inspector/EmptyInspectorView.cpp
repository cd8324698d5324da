/*
 * Fills the empty inspector with a symbol and a hint, or with the count once several items are
 * selected.
 */
#include "Features/MenuEditor/Views/Inspector/EmptyInspectorView.h"

#include "Platform/Base/Localized.h"

EmptyInspectorView::EmptyInspectorView(QWidget* parent)
    : EmptyStateView(30, parent)
{
    showSelectedCount(0);
}

void EmptyInspectorView::showSelectedCount(int count)
{
    setMessage("doc.text.magnifyingglass",
        count > 1 ? localized("已选中 %d 项", count) : localized("选中菜单项后在此编辑属性"));
}
