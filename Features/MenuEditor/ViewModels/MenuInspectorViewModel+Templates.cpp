/*
 * Connects a new-file item with the template files on disk: lists them, gives the item one of
 * them, imports and deletes them. Choosing and importing both end in setTemplate, which moves the
 * item's extension, title, picture and target on to the new template but leaves what somebody has
 * set by hand. An import copies in the background and may outlast the form, so it can also change
 * the stored item by its id.
 */
#include "Core/Actions/DisplayTitle.h"
#include "Core/Actions/FileTemplateManager.h"
#include "Core/Actions/TransferProgress.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/MenuTemplateManager.h"
#include "Core/Plugins/PluginTitleLocalizer.h"
#include "Features/MenuEditor/ViewModels/MenuInspectorViewModel.h"
#include "Platform/Base/Files/FreeName.h"
#include "Platform/Base/Files/Trash.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Dialogs/FilePanel.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Programs/Workspace.h"
#include "Platform/Images/Pictures.h"

#include <QFileInfo>

namespace {

const auto generalPicture = QStringLiteral("NewFile");

QString titleOfFile(const QFileInfo& file)
{
    // "archive.tar.gz" gives "archive.tar". A name such as ".profile" has nothing before its last
    // dot, so the whole name is taken.
    const auto name = file.completeBaseName();
    return name.isEmpty() ? file.fileName() : name;
}

/// What an item is called as long as nobody has named it: as in the library for supplied templates.
QString ownTitle(const QFileInfo& file)
{
    for (const auto& supplied : MenuTemplateManager::shared().fetch(rawValue(MenuGroup::newFile))) {
        if (supplied->builtin && supplied->actionTarget == file.fileName())
            return supplied->title;
    }
    return titleOfFile(file);
}

/// Is the item still called after its template, or after the file of which that is a numbered copy?
bool isCalledAfter(const QFileInfo& file, const QString& title)
{
    // The title may come from the supplied template, which has to be localized before comparing,
    // or from the plain file name.
    return title == PluginTitleLocalizer::localizedTitle(ownTitle(file), {}, {})
        || title == titleOfFile(QFileInfo(withoutNumber(file.fileName())));
}

/// The supplied picture for files of its kind.
QString pictureOf(const QFileInfo& file)
{
    // The lower-case suffix is also the picture's name, so "A.PDF" and "a.pdf" get the same one.
    const auto kind = file.suffix().toLower();
    return Pictures::image(kind, 16).isNull() ? generalPicture : kind;
}

/// The name is that of the file the template was made from: its copy may have got a number.
void setTemplate(MenuItem& item, const QString& path, const QString& name)
{
    const QFileInfo file(path);
    const QFileInfo original(name);
    const auto extension = MenuItem::normalizeExtension(item.fileExtension.value_or(QString()));
    // The template until now. What follows compares with it to tell what came from it, so
    // actionTarget is replaced only at the end.
    const QFileInfo former(item.actionTarget.value_or(QString()));
    // Else a letter would be called a spreadsheet, and no program could open it.
    // A hidden file needs the very name that it has.
    const bool followsTemplate = extension.isEmpty() || extension == former.suffix().toLower()
        || file.fileName().startsWith('.');
    // One without an ending, such as "Makefile", brings none.
    if (followsTemplate)
        item.fileExtension
            = file.suffix().isEmpty() ? std::nullopt : std::optional('.' + file.suffix());
    // With "Letter.docx" as the former template, an item with the extension ".docx" takes ".xlsx"
    // from "Sheet.xlsx", while one with ".txt" keeps it.
    const auto title = displayTitle(item);
    // Three kinds of title count as not chosen by anyone: the general one for new files, one taken
    // from the former template, and the one that the item was supplied with.
    const bool isOwn = title == localized("新建文件") || isCalledAfter(former, title)
        || PluginTitleLocalizer::isFactoryTitle(item.title, item.templateId);
    // A typed title stays even if it happens to match one of those. When the copy got another name
    // than the original, the title comes from the original, so that the number doesn't show up in
    // it.
    if (isOwn && !InspectorViewModel::isTitleTyped(item))
        item.title
            = file.fileName() == original.fileName() ? ownTitle(file) : titleOfFile(original);
    // An item without an icon type counts as having the general picture. Types other than these
    // two give no name here, so such an icon is kept.
    const auto pictureType = item.iconType.value_or(IconType::defaultIcon);
    const auto picture = pictureType == IconType::defaultIcon ? generalPicture
        : pictureType == IconType::builtin                    ? item.iconPath.value_or(QString())
                                                              : QString();
    // One that somebody has chosen stays.
    if (picture == generalPicture || picture == pictureOf(former)) {
        item.iconType = IconType::builtin;
        item.iconPath = pictureOf(file);
    }
    item.actionTarget = file.fileName();
}

}

void MenuInspectorViewModel::loadTemplateList()
{
    const auto templates
        = Outcome<QStringList>::of([] { return FileTemplateManager::shared().getAllTemplates(); });
    // Their disk doesn't answer. The rest of the form is there all the same.
    if (!templates)
        return Log::warning("[MenuInspectorViewModel] ", templates.errorText());
    // Reached only after a successful read; otherwise the list known so far stays.
    availableTemplates.setValue(templates.value());
    Log::debug("[MenuInspectorViewModel] Loaded ", availableTemplates.value().size(), " templates");
}

void MenuInspectorViewModel::lookForNewTemplates()
{
    // A failed read is passed over silently here, and an unchanged list isn't set again.
    const auto templates
        = Outcome<QStringList>::of([] { return FileTemplateManager::shared().getAllTemplates(); });
    if (templates && templates.value() != availableTemplates.value())
        loadTemplateList();
}

// Path and name are the same here, so a supplied template can give the item its own title.
void MenuInspectorViewModel::useTemplate(const QString& path) { useTemplate(path, path); }

void MenuInspectorViewModel::useTemplate(const QString& path, const QString& name)
{
    // One change for all the fields, so the form never holds the new target with the old
    // extension.
    formData.change([&](MenuItem& item) { setTemplate(item, path, name); });
    saveFormData();
}

void MenuInspectorViewModel::importTemplate(QWidget* owner)
{
    const FilePanel panel { .message = localized("选择要作为模板的文件") };
    // The panel answers later, when the form may have gone; the weak pointer keeps it from being
    // held until then.
    panel.choose(owner, [weak = weak_from_this(), owner](const QStringList& paths) {
        const auto form = weak.lock();
        if (form && !paths.isEmpty())
            form->importFile(paths.first(), owner->window());
    });
}

void MenuInspectorViewModel::importFile(const QString& file, QWidget* window)
{
    const auto name = QFileInfo(file).fileName();
    // Runs in the background, so it holds copies of its values and touches neither the form nor
    // the item. No path means that the user cancelled.
    const auto copy = [file, name]() -> std::optional<QString> {
        TransferProgress progress(PlainText::name(name), localized("正在导入模板…"));
        try {
            return FileTemplateManager::shared().addTemplate(
                file, {}, [&](qint64 bytes) { return progress.add(bytes, { file }); });
        } catch (const FileError&) {
            // Cancelling also ends the copy with a FileError; only the progress can tell it from a
            // real failure, which is thrown on.
            if (progress.isCancelled())
                return std::nullopt;
            throw;
        }
    };
    // The menu and the item's id are noted before the copy starts: afterwards the form may be gone
    // and could no longer name its item.
    const auto finish = [=, weak = weak_from_this(), menu = dataSource(), id = formData.value().id](
                            const Outcome<std::optional<QString>>& imported) {
        if (!imported) {
            Log::error("[MenuInspectorViewModel] Template not imported: ", imported.error());
            const auto reason = imported.errorText();
            return Alert::tell(window, localized("导入失败"), reason, Alert::Style::Warning);
        }
        const auto path = imported.value();
        if (!path)
            return;
        Log::info("[MenuInspectorViewModel] Imported template: ", name);
        // An open form takes the template itself, so that what it shows and what is stored agree.
        // For a closed one the stored item is changed instead, provided that the menu still exists
        // and the item had an id.
        if (const auto form = weak.lock(); form && !form->isClosed()) {
            form->useTemplate(*path, name);
            form->loadTemplateList();
        } else if (const auto tree = menu.lock(); tree && id) {
            tree->updateLeftItem(*id, [&](MenuItem& item) { setTemplate(item, *path, name); });
        }
    };
    inBackground(window, copy, finish);
}

void MenuInspectorViewModel::showTemplatesFolder() const
{
    // A target that isn't in the list, such as none at all, leads to the folder being opened
    // without a selection.
    const auto chosen
        = AppPaths::templatesDirectory() + '/' + formData.value().actionTarget.value_or(QString());
    if (availableTemplates.value().contains(chosen))
        Workspace::shared().reveal({ chosen });
    else
        Workspace::shared().open(AppPaths::templatesDirectory());
}

void MenuInspectorViewModel::deleteTemplate(int index, QWidget* owner)
{
    // An index outside the list gives an empty path instead of failing.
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
        .detail = localized("确定要删除「%@」吗？文件会移到废纸篓。", name),
        .style = Alert::Style::Warning,
        .buttons = { localized("删除"), localized("取消") },
        .warnsOfLoss = true,
    };
    // The path is captured rather than the index, since the list may be loaded anew while the
    // question is open.
    question.ask(owner, [weak = weak_from_this(), owner, path](int button) {
        const auto form = weak.lock();
        // Button 0 is the first of the two, the one that deletes.
        const auto menu = form ? form->dataSource().lock() : nullptr;
        if (!menu || button != 0)
            return;
        // Carries the file's place in the trash from take to putBack. Both hold the same string,
        // so putBack finds the place that take wrote last.
        const auto trashed = std::make_shared<QString>();
        const auto take = [=] { *trashed = FileTemplateManager::shared().deleteTemplate(path); };
        const auto putBack = [=] { Trash::putBack(*trashed, path); };
        // Going through the menu's change puts the deletion among the steps that can be undone. It
        // throws when the file can't be moved, which is caught here for the message.
        const auto deleted = Outcome<void>::of([&] { menu->change("删除模板", take, putBack); });
        if (!deleted) {
            return Alert::tell(
                owner, localized("删除失败"), deleted.errorText(), Alert::Style::Warning);
        }
        form->loadTemplateList();
        Log::info("[MenuInspectorViewModel] Deleted template: ", QFileInfo(path).fileName());
    });
}
