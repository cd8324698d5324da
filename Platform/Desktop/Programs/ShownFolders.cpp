#include "Platform/Desktop/Programs/ShownFolders.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Files/FileAddress.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Session/SessionService.h"
#include "Platform/Desktop/Programs/ThunarLibrary.h"
#include "Platform/Desktop/Windows/ElementKinds.h"
#include "Platform/Desktop/Windows/WindowElements.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <algorithm>
#include <functional>
#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusReply>
#include <QDir>
#include <QMap>

namespace {

/// In milliseconds.
constexpr int longestAnswer = 2000;

/// What a bar says that has a button for each folder on the way, from the deepest to the root,
/// whose name may be missing. That of the shown one is pressed.
QString pressedFolder(const QList<WindowElements::Facts>& elements, const QList<Value>& values)
{
    QStringList names;
    for (qsizetype index = 0; index < elements.size(); ++index) {
        const auto& element = elements[index];
        const bool isShown = !element.title.isEmpty() && values[index] == Value(1);
        if (element.role == "AXCheckBox" && (isShown || !names.isEmpty()))
            names.prepend(element.title);
    }
    return QDir::cleanPath(names.join('/'));
}

// The bars and tabs lie above the files, of which a folder may show thousands.
constexpr int deepest = 10;
constexpr int mostChildren = 50;

/// What the window's address field or path bar says; empty when it has none.
QString visibleFolder(WindowElements& elements, const WindowElements::Facts& window)
{
    QList level { window };
    for (int depth = 0; depth < deepest && !level.isEmpty(); ++depth) {
        QList<WindowElements::Facts> below;
        for (const auto& element : std::as_const(level)) {
            const auto children = elements.children(element, mostChildren);
            const auto values = elements.values(children);
            QStringList folders { pressedFolder(children, values) };
            for (const auto& value : values)
                folders.append(value.text().value_or(QString()));
            for (const auto& folder : std::as_const(folders)) {
                if (folder.startsWith('/') && Files::isFolder(folder))
                    return folder;
            }
            below += children;
        }
        level = below;
    }
    return {};
}

/// The tabs of the window that another one covers.
QList<WindowElements::Facts> coveredTabs(
    WindowElements& elements, const WindowElements::Facts& window)
{
    QList level { window };
    for (int depth = 0; depth < deepest && !level.isEmpty(); ++depth) {
        QList<WindowElements::Facts> below;
        for (const auto& element : std::as_const(level)) {
            auto children = elements.children(element, mostChildren);
            // The parts of a side bar are tabs without a title.
            if (element.role == "AXTabGroup" && !children.value(0).title.isEmpty()) {
                children.removeIf(std::not_fn(ElementKinds::isCoveredTab));
                return children;
            }
            below += children;
        }
        level = below;
    }
    return {};
}

/// The visible one first. The bars tell only that, so each tab is shown for a moment.
QStringList foldersIn(WindowElements& elements, const WindowElements::Facts& window)
{
    QStringList folders { visibleFolder(elements, window) };
    try {
        for (const auto& tab : coveredTabs(elements, window)) {
            elements.press(tab.element);
            folders.append(visibleFolder(elements, window));
        }
    } catch (const AppError& error) {
        Log::warning("[FileManagerProgram] Unknown tabs: ", error);
    }
    folders.removeAll(QString());
    return folders;
}

/// Nautilus tells them.
QStringList toldFolders(const QSet<qint64>& processes)
{
    const auto question = fileManagerQuestion("OpenLocations");
    if (!processes.contains(SessionService::process(question.service()).value_or(0)))
        return {};
    const QDBusReply<QVariant> reply
        = QDBusConnection::sessionBus().call(question, QDBus::Block, longestAnswer);
    return reply.value().toStringList();
}

/// Those of each window that tells any.
QList<QStringList> foldersReadFrom(const QList<DesktopWindows::Window>& windows)
{
    QList<QStringList> folders;
    try {
        const auto elements = WindowElements::open();
        for (const auto& window : windows) {
            const auto facts = WindowControl::shared().facts(window);
            const auto inWindow
                = facts ? foldersIn(*elements, elements->ofWindow(window, *facts)) : QStringList();
            if (!inWindow.isEmpty())
                folders.append(inWindow);
        }
    } catch (const std::exception& error) {
        Log::warning("[FileManagerProgram] Unknown folders: ", error);
    }
    return folders;
}

QStringList visibleFolders(const QList<DesktopWindows::Window>& windows)
{
    auto folders = foldersReadFrom(windows);
    // One that was silent for seconds may only have been busy.
    if (folders.size() < windows.size())
        folders
            = std::ranges::max(folders, foldersReadFrom(windows), {}, &QList<QStringList>::size);
    QStringList addresses;
    for (const auto& inWindow : std::as_const(folders)) {
        for (const auto& folder : inWindow)
            addresses.append(QString::fromLatin1(FileAddress::ofPath(folder)));
    }
    return addresses;
}

}

QStringList shownFolders(
    const QList<DesktopWindows::Window>& windows, const QSet<qint64>& processes)
{
    if (const auto told = toldFolders(processes); !told.isEmpty())
        return told;
    // It may run beside the one whose windows these are.
    const auto thunar = SessionService::process(ThunarLibrary::service).value_or(-1);
    if (std::ranges::find(windows, thunar, &DesktopWindows::Window::process) == windows.end())
        return visibleFolders(windows);
    const QDBusReply<QStringList> reply = QDBusConnection::sessionBus().call(
        ThunarLibrary::question("ShownFolders"), QDBus::Block, longestAnswer);
    // One that was open before our library was there is often restarted for it.
    return reply.isValid() ? reply.value() : visibleFolders(windows);
}

std::optional<bool> isFolderShown(const QString& folder, const DesktopWindows::Window& window)
{
    // The user waits for a menu.
    constexpr int longestAnswer = 300;
    const auto bus = QDBusConnection::sessionBus();
    const auto isAmong = [&](const QStringList& addresses) {
        return std::ranges::any_of(addresses,
            [&](const auto& address) { return FileAddress::localPath(address) == folder; });
    };
    if (SessionService::process(ThunarLibrary::service) == window.process) {
        const QDBusReply<QStringList> reply
            = bus.call(ThunarLibrary::question("ShownFolders"), QDBus::Block, longestAnswer);
        // The window was just clicked.
        return reply.isValid() ? std::optional(isAmong(reply.value().mid(0, 1))) : std::nullopt;
    }
    const QDBusReply<QVariant> reply
        = bus.call(fileManagerQuestion("OpenWindowsWithLocations"), QDBus::Block, longestAnswer);
    const auto windows = qdbus_cast<QMap<QString, QStringList>>(reply.value());
    const auto display = XDisplay::open();
    const auto name = display ? display->bytes(window.id, "_GTK_WINDOW_OBJECT_PATH") : QByteArray();
    const auto addresses = windows.constFind(QString::fromUtf8(name));
    return addresses != windows.constEnd() ? std::optional(isAmong(*addresses)) : std::nullopt;
}

QDBusMessage fileManagerQuestion(const QString& property)
{
    const QString service = "org.freedesktop.FileManager1";
    auto question = QDBusMessage::createMethodCall(
        service, "/org/freedesktop/FileManager1", "org.freedesktop.DBus.Properties", "Get");
    question.setAutoStartService(false);
    question << service << property;
    return question;
}
