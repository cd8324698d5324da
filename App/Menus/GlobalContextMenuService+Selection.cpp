#include "App/Menus/ClickedPlace.h"
#include "App/Menus/ClipboardLoan.h"
#include "App/Menus/GlobalContextMenuService.h"
#include "Core/UI/MenuView.h"
#include "Platform/Base/Files/FoldersInReach.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Desktop/Input/ClipboardOwner.h"
#include "Platform/Desktop/Input/InputPoster.h"
#include "Platform/Desktop/Programs/FileManagerProgram.h"

#include <QDir>
#include <QFileInfo>
#include <QPointer>

using namespace std::chrono_literals;

namespace {

/// Longer, and the click would seem lost.
constexpr auto longestAnswer = 500ms;

/// Xfce's desktop selects the icon under any press as under a right click. This button, “back” on
/// some mice, does nothing else there.
void selectOnDesktop(const QPoint& point)
{
    using Kind = InputPoster::Record::Kind;
    constexpr int unusedButton = 8;
    InputPoster::shared().post({
        { .kind = Kind::ButtonDown, .button = unusedButton, .point = point },
        { .kind = Kind::ButtonUp, .button = unusedButton, .point = point },
    });
}

QString desktopFolder() { return QDir::cleanPath(standardFolder(StandardFolder::Desktop)); }

QString folderOf(const QString& path) { return QFileInfo(QDir::cleanPath(path)).path(); }

}

void GlobalContextMenuService::showMenu(const QPoint& point, MenuTrigger trigger)
{
    Log::info("[GlobalContextMenu] Showing menu at location: (", double(point.x()), ", ",
        double(point.y()),
        "), trigger: ", trigger == MenuTrigger::RightClick ? "rightClick" : "middleClick");
    m_lastMouseLocation = point;

    const auto target = ClickedPlace(point).target();
    if (!target) {
        copySelection(point, trigger);
        return;
    }
    FileManagerProgram::shared().selectFileAt(*target, point, selectionTime,
        [self = QPointer(this), point, trigger](
            const std::optional<FileManagerProgram::PointedFile>& file) {
            if (!self)
                return;
            // What is selected now is not what was clicked.
            if (file && !file->isSelected)
                self->giveBack(trigger);
            // An input method can keep the copy command from a window that has just opened.
            else if (file && file->paths)
                MainQueue::post(self.data(), [self, paths = file->paths, point, trigger] {
                    self->showMenuFor(paths, point, trigger);
                });
            else
                self->copySelection(point, trigger);
        });
}

void GlobalContextMenuService::copySelection(const QPoint& point, MenuTrigger trigger)
{
    // What can't be read couldn't be put back on the clipboard. A file manager that copies when the
    // user has long done something else would replace it for good.
    const auto isReady = [target = ClickedPlace(point).target()] {
        return ClipboardOwner::isAnswering(longestAnswer)
            && (!target || DesktopWindows::shared().isAnswering(*target, longestAnswer));
    };
    inBackground(this, isReady, [=, this](const Outcome<bool>& answer) {
        if (answer.value())
            borrowClipboard(point, trigger);
        else
            giveBack(trigger);
    });
}

void GlobalContextMenuService::borrowClipboard(const QPoint& point, MenuTrigger trigger)
{
    // The loan before would take the new answer for a late one of its own.
    m_clipboardLoan.reset();
    auto contents = Pasteboard::shared().snapshot();
    if (!contents) {
        giveBack(trigger);
        return;
    }
    m_clipboardLoan = std::make_unique<ClipboardLoan>(std::move(*contents));
    const ClickedPlace place(point);
    const auto target = place.target();
    // Another program may have come to the front, and in a terminal the command ends what runs.
    const bool takesCommand = target && place.activeWindow().value_or(*target) == *target;
    if (takesCommand && place.isOnDesktop())
        selectOnDesktop(point);
    if (takesCommand && !FileManagerProgram::shared().copySelection())
        Log::error("[GlobalContextMenu] Failed to create CGEvent for Cmd+Option+C");
    const auto show = [=, this, isShown = std::make_shared<bool>()] {
        if (!std::exchange(*isShown, true))
            showMenuFor(m_clipboardLoan->takePaths(), point, trigger);
    };
    m_clipboardLoan->whenAnswered([this, show] { MainQueue::post(this, show); });
    // An answer that arrived while this thread was busy is heard first.
    MainQueue::postAfter(this, copyTime, [this, show] { MainQueue::post(this, show); });
}

void GlobalContextMenuService::showMenuFor(
    const std::optional<QStringList>& paths, const QPoint& point, MenuTrigger trigger)
{
    const ClickedPlace place(point);
    const auto [selectedFiles, currentDirectory]
        = paths ? finderContext(*paths, place) : FinderContext();
    Log::debug("[GlobalContextMenu] Selected ", selectedFiles.size(),
        " files, currentDir: ", currentDirectory.value_or("nil"));
    if (!currentDirectory) {
        Log::info("[GlobalContextMenu] No currentDirectory available, not showing menu");
        giveBack(trigger);
        return;
    }

    MenuContext context(currentDirectory, selectedFiles);
    const auto window = place.target();
    if (!window || !place.isInFinderWindow()) {
        // GNOME's desktop shows no files.
        context.isDirectoryShown = window && *currentDirectory == desktopFolder();
        openMenu(context, point, trigger);
        return;
    }
    FileManagerProgram::shared().askForFolder(*currentDirectory, *window,
        [=, self = QPointer(this)](std::optional<bool> isShown) mutable {
            context.isDirectoryShown = isShown.value_or(true);
            if (self)
                self->openMenu(context, point, trigger);
        });
}

void GlobalContextMenuService::openMenu(
    const MenuContext& context, const QPoint& point, MenuTrigger trigger)
{
    const auto menu = buildMenu(context, trigger);
    m_cachedMenuContext = context;
    const auto chosen = MenuView::shared().popUp(menu, point);
    // The action may ask something; other clicks are served meanwhile.
    m_isMenuShowing = false;
    if (chosen && chosen->action)
        chosen->action(*chosen);
    m_cachedMenuContext.reset();
}

void GlobalContextMenuService::giveBack(MenuTrigger trigger)
{
    m_isMenuShowing = false;
    replayClick(*m_lastMouseLocation, trigger);
}

GlobalContextMenuService::FinderContext GlobalContextMenuService::finderContext(
    const QStringList& selectedPaths, const ClickedPlace& place)
{
    const auto desktop = desktopFolder();
    const bool inWindow = place.isInFinderWindow();
    if (!inWindow && !selectedPaths.isEmpty()) {
        // Icons of the home folder and of disks are places beside the desktop's own files.
        auto files = selectedPaths;
        files.removeIf([&](const QString& path) { return folderOf(path) != desktop; });
        if (!files.isEmpty())
            return { files, desktop };
        if (selectedPaths.size() == 1)
            return { {}, selectedPaths.first() };
        return {};
    }
    if (!selectedPaths.isEmpty())
        return { selectedPaths, folderOf(selectedPaths.first()) };
    // Not everybody has such a folder.
    if (!inWindow && place.isFinderFrontmost() && missingFolders({ desktop }).isEmpty()) {
        Log::debug("[GlobalContextMenu] Empty pasteboard + click outside Finder windows → "
                   "fallback to desktop");
        return { {}, desktop };
    }
    return {};
}
