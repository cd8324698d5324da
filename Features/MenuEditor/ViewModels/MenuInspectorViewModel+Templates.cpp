#include "Core/Actions/FileTemplateManager.h"
#include "Core/Data/AppPaths.h"
#include "Features/MenuEditor/ViewModels/MenuInspectorViewModel.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Dialogs/FilePanel.h"
#include "Platform/Desktop/Programs/Workspace.h"

#include <QFileInfo>

void MenuInspectorViewModel::loadTemplateList()
{
    availableTemplates.setValue(FileTemplateManager::shared().getAllTemplates());
    Log::debug("[MenuInspectorViewModel] Loaded ", availableTemplates.value().size(), " templates");
}

void MenuInspectorViewModel::useTemplate(const QString& path)
{
    const QFileInfo file(path);
    formData.change([&](MenuItem& item) {
        const auto extension = MenuItem::normalizeExtension(item.fileExtension.value_or(QString()));
        const QFileInfo former(item.actionTarget.value_or(QString()));
        // Else a letter would be called a spreadsheet, and no program could open it.
        const bool followsTemplate = extension.isEmpty() || extension == former.suffix().toLower();
        if (followsTemplate && !file.suffix().isEmpty())
            item.fileExtension = '.' + file.suffix();
        item.actionTarget = file.fileName();
    });
    saveFormData();
}

void MenuInspectorViewModel::importTemplate(QWidget* owner)
{
    const FilePanel panel { .message = localized("选择要作为模板的文件") };
    panel.choose(owner, [weak = weak_from_this(), owner](const QStringList& paths) {
        const auto form = weak.lock();
        if (!form || paths.isEmpty())
            return;
        const auto name = QFileInfo(paths.first()).fileName();
        const auto imported = FileTemplateManager::shared().addTemplate(paths.first());
        if (!imported) {
            Alert::tell(owner, localized("导入失败"),
                localized("无法把「%@」复制到模板文件夹。", name), Alert::Style::Warning);
            return;
        }
        form->useTemplate(*imported);
        form->loadTemplateList();
        Log::info("[MenuInspectorViewModel] Imported template: ", name);
    });
}

void MenuInspectorViewModel::showTemplatesFolder() const
{
    Workspace::shared().open(AppPaths::templatesDirectory());
}

void MenuInspectorViewModel::deleteTemplate(int index, QWidget* owner)
{
    const auto path = availableTemplates.value().value(index);
    if (path.isEmpty())
        return;
    const auto name = QFileInfo(path).fileName();
    if (FileTemplateManager::shared().isBuiltinTemplate(path)) {
        Alert::tell(owner, localized("无法删除"), localized("「%@」是内置模板，无法删除。", name),
            Alert::Style::Warning);
        return;
    }
    const Alert question {
        .message = localized("删除模板"),
        .detail = localized("确定要删除「%@」吗？", name),
        .style = Alert::Style::Warning,
        .buttons = { localized("删除"), localized("取消") },
        .warnsOfLoss = true,
    };
    question.ask(owner, [weak = weak_from_this(), owner, path](int button) {
        const auto form = weak.lock();
        if (!form || button != 0)
            return;
        if (!FileTemplateManager::shared().deleteTemplate(path)) {
            Alert::tell(owner, localized("删除失败"), localized("删除模板文件失败。"),
                Alert::Style::Warning);
            return;
        }
        form->loadTemplateList();
        Log::info("[MenuInspectorViewModel] Deleted template: ", QFileInfo(path).fileName());
    });
}
