#include "Features/MenuEditor/Views/Inspector/EmptyInspectorView.h"

#include "Common/Views/Label.h"
#include "Platform/Base/Localized.h"

#include <QVBoxLayout>

EmptyInspectorView::EmptyInspectorView(QWidget* parent)
    : BaseView(parent)
{
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(makeLabel(localized("选中菜单项后在此编辑属性")), 0, Qt::AlignCenter);
}
