/*
 * Puts the tabs of the form together for one item. Which tabs and rows there are is decided once,
 * in setupUI(), by asking the view model; later changes reach the controls only through the fields
 * they follow. Rows appear in the order of the calls, and finishTabs() comes after the last tab.
 */
#include "Features/MenuEditor/Views/Inspector/MenuInspector.h"

#include "Core/UI/FormControls.h"
#include "Features/MenuEditor/Views/Inspector/SelectionRules.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Look/Appearance.h"

MenuInspector::MenuInspector(std::shared_ptr<MenuInspectorViewModel> viewModel, QWidget* parent)
    : BaseInspectorView(viewModel, parent)
    , m_viewModel(std::move(viewModel))
{
    // It is called here and not left to the base, since it needs this class's m_viewModel, which
    // is set only after the base is constructed.
    MenuInspector::setupUI();
}

void MenuInspector::setupUI()
{
    auto& general = addTab(localized("基本"));
    addGeneralRows(general);
    if (m_viewModel->needsTargetPath())
        addTargetFolderRows(general);
    if (m_viewModel->isPlugin())
        addPluginRows(general);
    if (m_viewModel->isNewFile())
        addTemplateRows(general);
    if (m_viewModel->actionType() == ActionType::openWith)
        addOpenWithRows(general);

    if (m_viewModel->isScript())
        addScriptPage(
            localized("选中的文件和文件夹是脚本的参数：bash 里是 \"$@\"，Python 里是 sys.argv[1:]。"
                      "脚本在打开的文件夹里运行。"));
    if (m_viewModel->showsRulesTab())
        addDisplayPage();
    if (m_viewModel->showsExecutionTab())
        addActionSwitch(addExecutionPage());
    finishTabs();
}

void MenuInspector::addDisplayPage()
{
    auto& page = addTab(localized("显示"));
    auto* timing = new ChoiceBox;
    timing->setFont(Appearance::font(12));
    // The number of a choice has a bit for files and one for folders.
    timing->addItems({ localized("总是显示"), localized("仅选中文件时"), localized("仅选中目录时"),
        localized("选中文件或目录时") });
    const auto showTiming = [this, timing](bool) {
        const auto item = m_viewModel->formData.value();
        // Files alone give 1, folders alone 2 and both 3, so the order of the texts above is
        // fixed. On the way back, choice 2 is split into false for files and true for folders.
        timing->setCurrentIndex(int(item.showOnFiles) + 2 * int(item.showOnFolders));
    };
    page.follow(&MenuItem::showOnFiles, showTiming);
    page.follow(&MenuItem::showOnFolders, showTiming);
    connect(timing, &QComboBox::activated, this,
        [this](int choice) { m_viewModel->setDisplayTiming(choice & 1, choice & 2); });
    page.addCaptioned(localized("显示时机"), timing,
        localized("选中的项目里有一个符合就会显示，其他选中的项目也会一并处理。"));

    // Nothing needs to hold these two: each becomes a child of the page, which deletes it.
    new SelectionRules(SelectionRules::Kind::Files, m_viewModel, page);
    new SelectionRules(SelectionRules::Kind::Folders, m_viewModel, page);
}
