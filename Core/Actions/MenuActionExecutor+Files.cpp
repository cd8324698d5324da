#include "Core/Actions/MenuActionExecutor.h"

#include "Core/Actions/ActionFolder.h"
#include "Core/Actions/AdministratorRule.h"
#include "Core/Actions/DisplayTitle.h"
#include "Core/Actions/FileTemplateManager.h"
#include "Core/Actions/HelperCall.h"
#include "Core/Actions/ItemTransfer.h"
#include "Core/Actions/MenuActionError.h"
#include "Core/Data/MenuContext.h"
#include "Core/Data/MenuItem.h"
#include "Core/Logging/ActionLogger.h"
#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FreeName.h"
#include "Platform/Base/Files/HeldFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Desktop/Programs/Workspace.h"

#include <memory>
#include <QCoreApplication>
#include <QFileInfo>
#include <unistd.h>

namespace {

[[noreturn]] void missing(const char* parameter)
{
    throw MenuActionError(MenuActionError::MissingParameter, parameter);
}

QString templateFile(const MenuItem& item)
{
    const auto templates = FileTemplateManager::shared().getAllTemplates();
    const auto name = item.actionTarget.value_or(QString());
    // The editor shows the first template for an item that names none.
    if (name.isEmpty() && templates.isEmpty())
        missing("action_target");
    if (name.isEmpty())
        return templates.first();
    for (const auto& path : templates) {
        if (QFileInfo(path).fileName() == name)
            return path;
    }
    throw MenuActionError(MenuActionError::OperationFailed,
        localized(
            "找不到文件模板「%@」。它可能被删除或改名了，请在菜单编辑器的「基本」中选择另一个。",
            name));
}

/// With its dot, or empty.
QString newFileExtension(const MenuItem& item, const QString& templatePath)
{
    auto extension = MenuItem::typedExtension(item.fileExtension.value_or(QString()));
    if (extension.contains('/')) {
        throw MenuActionError(
            MenuActionError::OperationFailed, localized("扩展名「%@」不能包含斜线。", extension));
    }
    if (extension.count('.') == extension.size())
        extension = QFileInfo(templatePath).suffix();
    if (extension.isEmpty())
        return extension;
    return extension.startsWith('.') ? extension : '.' + extension;
}

/// What stands before the extension.
QString newFileBaseName(const QString& templatePath)
{
    // Programs know a hidden file by its name: ".gitignore" is all extension.
    const auto name = QFileInfo(templatePath).fileName();
    return name.startsWith('.') ? name.left(name.lastIndexOf('.')) : localized("未命名");
}

QString freeFilePath(const QString& folder, QString baseName, QString extension)
{
    // A number comes after the name, not before it.
    if (baseName.isEmpty())
        baseName.swap(extension);
    QSet<QString> names;
    try {
        const auto list = Files::list(folder);
        names = QSet<QString>(list.begin(), list.end());
    } catch (const FileError&) {
        // A folder that can't be read: the exclusive creation settles the rest.
    }
    while (true) {
        const auto name = generateUniqueFileName(baseName, extension, names);
        const auto path = folder + '/' + name;
        // Some disks take names for the same that differ by case alone.
        if (names.contains(name) || !Files::isTaken(path))
            return path;
        names.insert(name);
    }
}

void createFromTemplate(const QString& templatePath, const QString& path)
{
    // Not those of a link, which everybody may run.
    const auto attributes = Files::attributes(QFileInfo(templatePath).canonicalFilePath());
    const int mode = attributes ? attributes->permissions & 0777 : 0644;
    // Who may read it may change the new file, as far as the folder shares that with them.
    constexpr int mayRead = 0444;
    Files::createFile(path, Files::contents(templatePath), mode | (mode & mayRead) >> 1);
}

void startTransfer(const MenuItem& item, const MenuContext& context, ItemTransfer::Kind kind,
    const ActionCompletion& completion)
{
    const auto checked = Outcome<void>::of([&] {
        if (item.targetPath.value_or(QString()).isEmpty())
            missing("target_path");
        if (context.selectedItems.isEmpty())
            missing("selected items");
    });
    if (!checked)
        return completion(checked);
    inBackground(
        qApp, [=] { ItemTransfer(kind, item, context).run(); }, completion);
}

}

void MenuActionExecutor::executeNewFileAction(
    const MenuItem& item, const MenuContext& context, ActionCompletion completion)
{
    struct NewFile {
        QString folder;
        QString templatePath;
        QString extension;
    };
    const auto wanted = Outcome<NewFile>::of([&] {
        const auto folder = actionFolder(context);
        const auto templatePath = templateFile(item);
        return NewFile { folder, templatePath, newFileExtension(item, templatePath) };
    });
    if (!wanted)
        return completion(wanted.error());

    auto path = std::make_shared<QString>();
    const auto create = [item, context, path, file = wanted.value()] {
        waitForAnswer(item, context);
        const auto baseName = newFileBaseName(file.templatePath);
        const auto choose = [&] {
            QString free;
            // A share takes a while to list thousands of files.
            waitForAnswer(
                item, [&] { free = freeFilePath(file.folder, baseName, file.extension); });
            return free;
        };
        *path = makeAtFreePath(choose, [&](const QString& path) {
            const HeldFolders held({ path });
            performWithRights(
                item, { path }, held,
                [&](const QString& path) {
                    const auto panel = panelForBusyDisk(item);
                    createFromTemplate(file.templatePath, path);
                },
                [&](const QStringList&) {
                    // A copied link would lead every change into the template.
                    held.go([&] {
                        askHelper<&RootHelperProtocol::copyItemAtPath>(
                            behindLinks(file.templatePath), held.wayTo(path), true, getuid(),
                            getgid());
                    });
                });
        });
        Log::debug("[MenuActionExecutor] Created file: ", QFileInfo(*path).fileName());
        ActionLogger::shared().logSuccess(item.title, *path, {});
    };
    const auto finish = [=, this](const Outcome<void>& outcome) {
        // A file manager that selects it comes to the front, also before the application.
        if (outcome && !item.openAfterCreate)
            showNewItem(item, *path, context);
        const auto name = QFileInfo(*path).fileName();
        if (outcome && item.openAfterCreate && !Workspace::shared().open(*path)) {
            return completion(
                Outcome<void>::failure(MenuActionError(MenuActionError::OperationFailed,
                    localized("已创建「%@」，但无法打开它。", name))));
        }
        // The folder may look as if nothing had happened.
        const bool isUnseen = name.startsWith('.') && !item.openAfterCreate;
        if (outcome && isUnseen && item.notifyType == NotifyType::none)
            sendNotification(displayTitle(item),
                localized("已创建「%@」。它是隐藏文件，按 Ctrl+H 可以显示。", name), false);
        completion(outcome);
    };
    inBackground(qApp, create, finish);
}

void MenuActionExecutor::executeCopyToAction(
    const MenuItem& item, const MenuContext& context, ActionCompletion completion)
{
    startTransfer(item, context, ItemTransfer::Kind::Copy, completion);
}

void MenuActionExecutor::executeMoveToAction(
    const MenuItem& item, const MenuContext& context, ActionCompletion completion)
{
    startTransfer(item, context, ItemTransfer::Kind::Move, completion);
}
