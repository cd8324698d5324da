#include "Core/Actions/MenuActionExecutor.h"

#include "Core/Actions/ActionFolder.h"
#include "Core/Actions/AdministratorRule.h"
#include "Core/Actions/AllocatedSize.h"
#include "Core/Actions/Consequence.h"
#include "Core/Actions/DisplayTitle.h"
#include "Core/Actions/HelperCall.h"
#include "Core/Actions/ItemsInTransfer.h"
#include "Core/Actions/KnownItems.h"
#include "Core/Actions/MenuActionError.h"
#include "Core/Actions/RemovalProgress.h"
#include "Core/Actions/WorkElsewhere.h"
#include "Core/Data/MenuContext.h"
#include "Core/Data/MenuItem.h"
#include "Core/Logging/ActionLogger.h"
#include "Core/UI/ProgressPanel.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/FileAddress.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FreeName.h"
#include "Platform/Base/Files/HeldFolders.h"
#include "Platform/Base/Files/HiddenFlag.h"
#include "Platform/Base/Files/OutermostItems.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/Places.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Files/TreeRemoval.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Input/ClipboardOwner.h"
#include "Platform/Desktop/Input/Pasteboard.h"
#include "Platform/Desktop/Programs/FileManagers.h"
#include "Platform/Desktop/Programs/FileNotes.h"
#include "Platform/Images/PictureEncoder.h"

#include <algorithm>
#include <cerrno>
#include <QCoreApplication>
#include <QFileInfo>
#include <QLocale>
#include <QRegularExpression>
#include <sysexits.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

void requireSelection(const MenuContext& context)
{
    if (context.selectedItems.isEmpty())
        throw MenuActionError(MenuActionError::MissingParameter, "selected items");
}

QStringList requiredItems(const MenuContext& context)
{
    const auto items = chosenItems(context);
    if (items.isEmpty())
        requireSelection(context);
    return items;
}

/// In a name. Pasted into a terminal, it would end a command and begin another.
const QRegularExpression& lineBreak()
{
    static const QRegularExpression expression(QStringLiteral("[\\r\\n]"));
    return expression;
}

QString copyPaths(const MenuItem&, const MenuContext& context)
{
    auto paths = requiredItems(context);
    for (auto& path : paths) {
        // No text can hold such a path, but every one the address that leads there.
        if (!pathBytes(path).isValidUtf8() || path.contains(lineBreak()))
            path = QString::fromLatin1(FileAddress::ofPath(path));
    }
    Pasteboard::shared().setText(paths.join('\n'));
    return {};
}

QString copyFileNames(const MenuItem&, const MenuContext& context)
{
    QStringList names;
    for (const auto& path : requiredItems(context))
        names.append(shownNames(path.section('/', -1, -1, QString::SectionSkipEmpty))
                         .replace(lineBreak(), " "));
    Pasteboard::shared().setText(names.join('\n'));
    return {};
}

/// Nautilus pastes none of the files when one has such a name, and says nothing. Within its own
/// process it doesn't need their addresses.
void requireReadableNames(const QStringList& paths)
{
    const auto unreadable = std::ranges::find_if(
        paths, [](const QString& path) { return !pathBytes(path).isValidUtf8(); });
    if (unreadable == paths.end())
        return;
    const auto host = FileManagers::hostBehind(FileManagers::ofThisDesktop());
    if (host && host->program == "nautilus")
        throw MenuActionError(MenuActionError::OperationFailed,
            localized(
                "「%@」的名称不是 UTF-8 编码，文件管理器无法粘贴。请先重命名，或使用文件管理器"
                "自己的「剪切」。",
                QFileInfo(*unreadable).fileName()));
}

QString cutFiles(const MenuItem&, const MenuContext& context)
{
    requireSelection(context);
    // The program into which they are pasted moves whatever it gets.
    requireOfAll(context.selectedItems, [&] {
        const Places places;
        for (const auto& path : context.selectedItems)
            places.refuseMove(path);
    });
    const auto items = outermostItems(context.selectedItems);
    requireReadableNames(items);
    MainQueue::sync([&] { Pasteboard::shared().setCutFiles(items); });
    return {};
}

QString makeNewFolder(const MenuItem& item, const MenuContext& context)
{
    const auto folder = actionFolder(context);
    const auto choose
        = [&] { return uniqueDestinationPath(folder + '/' + localized("未命名文件夹")); };
    const auto path = makeAtFreePath(choose, [&](const QString& path) {
        const HeldFolders held({ path });
        const auto make = [&](const QString& path) {
            const auto panel = panelForBusyDisk(item);
            Files::makeSingleFolder(path);
        };
        performWithRights(item, { path }, held, make, [&](const QStringList&) {
            held.go([&] {
                askHelper<&RootHelperProtocol::createDirectoryAtPath>(
                    held.wayTo(path), true, getuid(), getgid());
            });
        });
    });
    showNewItem(item, path, context);
    return path;
}

QString pasteImage(const MenuItem& item, const MenuContext& context)
{
    const auto folder = actionFolder(context);
    {
        const ProgressPanel panel(
            displayTitle(item), localized("正在等待提供剪贴板内容的程序…"), 300ms);
        if (!ClipboardOwner::isAnswering(5s, [&] { return panel.isCancelled(); })) {
            if (panel.isCancelled())
                throw MenuActionError(MenuActionError::Cancelled);
            throw MenuActionError(
                MenuActionError::OperationFailed, localized("提供剪贴板内容的程序没有响应。"));
        }
    }
    // A large photo takes a while.
    const ProgressPanel panel(
        displayTitle(item), localized("正在执行…"), 1s, {}, ProgressPanel::Cancelling::Impossible);
    const auto image = MainQueue::sync([] { return Pasteboard::shared().image(); });
    if (!image)
        throw MenuActionError(MenuActionError::OperationFailed,
            localized("剪贴板里没有图片。复制的文件请用 Ctrl+V 粘贴。"));

    const auto png = PictureEncoder::encode(*image, "png");
    if (png.isEmpty())
        throw MenuActionError(MenuActionError::OperationFailed, localized("图片格式无法处理"));
    const auto path = makeAtFreePath(
        [&] { return uniqueDestinationPath(folder + '/' + localized("粘贴的图片") + ".png"); },
        [&](const QString& path) { Files::createFile(path, png); });
    showNewItem(item, path, context);
    return path;
}

/// What has gone meanwhile is as good as deleted.
void removeUnlessGone(const std::function<void()>& remove)
{
    try {
        remove();
    } catch (const FileError& error) {
        if (error.systemError == ECANCELED) {
            throw MenuActionError(
                MenuActionError::Cancelled, localized("已停止。已经删除的文件无法恢复。"));
        }
        if (error.systemError != ENOENT)
            throw;
    }
}

void removeAsRoot(const MenuItem& item, const QStringList& paths, const HeldFolders& held)
{
    const ProgressPanel panel(displayTitle(item), localized("正在删除…"), 1s);
    const WorkElsewhere work(displayTitle(item));
    const KnownItems known(paths);
    forEachAsRoot(paths, [&](const QString& path) {
        // Those before it may have taken long.
        known.requireSame(path);
        removeUnlessGone([&] {
            const auto way = held.wayTo(path);
            held.go(
                [&] { askHelperUnder<&RootHelperProtocol::removeItemAtPath>(panel, way, way); });
        });
        forgetFileNotes(path);
    });
}

QString deletePermanently(const MenuItem& item, const MenuContext& context)
{
    requireSelection(context);
    // Before anything goes: with a place among the files, the selection was hardly meant.
    requireOfAll(context.selectedItems, [&] {
        const Places places;
        for (const auto& path : context.selectedItems)
            places.refuseRemoval(path);
        ItemsInTransfer::refuseRemoval(context.selectedItems);
    });
    const HeldFolders held(context.selectedItems);
    std::optional<RemovalProgress> progress(std::in_place, displayTitle(item));
    const auto endProgress = [&] { progress.reset(); };
    performWithRights(
        item, context.selectedItems, held,
        [&](const QString& path) {
            const auto step = [&] { return progress->goesOn(); };
            removeUnlessGone([&] { held.go([&] { TreeRemoval::run(held.wayTo(path), step); }); });
            forgetFileNotes(path);
        },
        [&](const QStringList& paths) {
            endProgress();
            removeAsRoot(item, paths, held);
        },
        endProgress);
    return {};
}

/// Hides or shows the item as root, by the small program that lies beside the helper.
void setHiddenAsRoot(const QString& path, const HeldFolders& held, bool hidden)
{
    refuseHidingName(path);
    const auto program = Bundle::main().helperPrograms() + "/chflags";
    const auto flag = hidden ? QStringLiteral("hidden") : QStringLiteral("nohidden");
    const auto [status, output, errors] = askHelper<&RootHelperProtocol::launchAtPath>(
        program, std::nullopt, QStringList { flag, held.wayTo(path) }, std::nullopt, true);
    if (status == 0)
        return;
    const auto text = errors.value_or("chflags exit " + QString::number(status)).trimmed();
    if (status == EX_NOPERM)
        std::rethrow_exception(
            failureOfHelper(std::make_exception_ptr(AppError("NSPOSIXErrorDomain", EACCES, text))));
    throw MenuActionError(MenuActionError::OperationFailed, text);
}

QString toggleHidden(const MenuItem& item, const MenuContext& context)
{
    requireSelection(context);
    auto items = context.selectedItems;
    // Whoever selects everything to show it again has the list itself among it.
    if (items.size() > 1)
        items.removeIf([](const QString& path) { return path.endsWith("/.hidden"); });
    // Nobody who shows some again wants the others among them to disappear.
    const bool hidden = !isAnyHidden(items);
    std::optional<QHash<QString, std::exception_ptr>> failures;
    const HeldFolders held(items);
    performWithRights(
        item, items, held,
        [&](const QString& path) {
            if (!failures) {
                const auto panel = panelForBusyDisk(item);
                failures = setHiddenItems(items, hidden);
            }
            if (const auto failure = failures->value(path))
                std::rethrow_exception(failure);
        },
        [&](const QStringList& paths) {
            forEachAsRoot(paths, [&](const QString& path) { setHiddenAsRoot(path, held, hidden); });
        });
    return {};
}

QString showTotalSize(const MenuItem& item, const MenuContext& context)
{
    requireSelection(context);
    const auto& items = context.selectedItems;
    qint64 size = 0;
    QStringList unreadable;
    {
        const ProgressPanel panel(displayTitle(item), localized("正在计算大小…"), 300ms);
        size = allocatedSize(items, panel, unreadable);
        if (panel.isCancelled())
            throw MenuActionError(MenuActionError::Cancelled);
    }
    const auto sizeText = QLocale().formattedDataSize(size, 1, QLocale::DataSizeSIFormat);
    Alert message {
        .message = localized("选中项总大小"),
        .detail = localized("%d 个项目，共 %@", items.size(), sizeText),
    };
    if (!unreadable.isEmpty()) {
        std::ranges::transform(unreadable, unreadable.begin(), abbreviatingWithTilde);
        message.detail
            += "\n\n" + localized("无法读取，没有计入：") + '\n' + firstLines(unreadable);
    }
    message.ask();
    return {};
}

/// What may wait for the disk, the helper or the user would hold up the main thread.
enum class Runs { OnMainThread, InBackground };

struct Operation {
    QString name;
    Runs runs;
    /// Answers the path of what it has made, if it makes something.
    QString (*run)(const MenuItem& item, const MenuContext& context);
};

const Operation operations[] {
    { BuiltinOperation::copyPath, Runs::OnMainThread, copyPaths },
    { BuiltinOperation::copyFilename, Runs::OnMainThread, copyFileNames },
    { BuiltinOperation::cutFile, Runs::InBackground, cutFiles },
    { BuiltinOperation::newFolder, Runs::InBackground, makeNewFolder },
    { BuiltinOperation::pasteImageAsPng, Runs::InBackground, pasteImage },
    { BuiltinOperation::deletePermanently, Runs::InBackground, deletePermanently },
    { BuiltinOperation::toggleHidden, Runs::InBackground, toggleHidden },
    { BuiltinOperation::totalSize, Runs::InBackground, showTotalSize },
};

}

void MenuActionExecutor::executeBuiltinAction(
    const MenuItem& item, const MenuContext& context, ActionCompletion completion)
{
    const auto* operation
        = std::ranges::find(operations, item.actionTarget.value_or(QString()), &Operation::name);
    if (operation == std::end(operations)) {
        return completion(Outcome<void>::failure(
            MenuActionError(MenuActionError::MissingParameter, "action_target")));
    }
    const auto run = [=] {
        if (operation->runs == Runs::InBackground)
            waitForAnswer(item, context);
        const auto made = operation->run(item, context);
        auto& log = ActionLogger::shared();
        if (made.isEmpty())
            log.logSuccess(item.title, operation->name, context.selectedItems);
        else
            log.logSuccess(item.title, made, {});
    };
    if (operation->runs == Runs::InBackground)
        inBackground(qApp, run, std::move(completion));
    else
        completion(Outcome<void>::of(run));
}
