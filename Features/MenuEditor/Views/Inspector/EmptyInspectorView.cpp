#include "Features/MenuEditor/Views/Inspector/EmptyInspectorView.h"

#include "Platform/Base/Localized.h"

EmptyInspectorView::EmptyInspectorView(QWidget* parent)
    : EmptyStateView(30, parent)
{
    setMessage("doc.text.magnifyingglass", localized("选中菜单项后在此编辑属性"));
}
