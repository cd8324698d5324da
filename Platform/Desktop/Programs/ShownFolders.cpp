#include "Platform/Desktop/Programs/ShownFolders.h"

#include "Platform/Base/Files/FileAddress.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Session/SessionService.h"
#include "Platform/Desktop/Programs/ThunarLibrary.h"
#include "Platform/Desktop/Windows/WindowElements.h"

#include <QDBusConnection>
#include <QDBusReply>

namespace {

/// In milliseconds.
constexpr int longestAnswer = 2000;

/// What the window's address field says; empty when it has none.
QString typedFolder(WindowElements& elements, const DesktopWindows::Window& window)
{
    const auto facts = WindowControl::shared().facts(window);
    if (!facts)
        return {};
    // The field lies in the tool bar. Elsewhere a folder may show thousands of files.
    constexpr int deepest = 10;
    constexpr int mostChildren = 50;
    QList level { elements.ofWindow(window, *facts) };
    for (int depth = 0; depth < deepest && !level.isEmpty(); ++depth) {
        QList<WindowElements::Facts> below;
        for (const auto& element : std::as_const(level))
            below += elements.children(element.element, mostChildren);
        for (const auto& value : elements.values(below)) {
            const auto text = value.text().value_or(QString());
            if (text.startsWith('/') && Files::isFolder(text))
                return text;
        }
        level = below;
    }
    return {};
}

/// Nautilus tells them.
QStringList toldFolders(const QSet<qint64>& processes)
{
    const QString service = "org.freedesktop.FileManager1";
    if (!processes.contains(SessionService::process(service).value_or(0)))
        return {};
    auto question = QDBusMessage::createMethodCall(
        service, "/org/freedesktop/FileManager1", "org.freedesktop.DBus.Properties", "Get");
    question << service << "OpenLocations";
    const QDBusReply<QVariant> reply
        = QDBusConnection::sessionBus().call(question, QDBus::Block, longestAnswer);
    return reply.value().toStringList();
}

QStringList typedFolders(const QList<DesktopWindows::Window>& windows)
{
    QStringList folders;
    try {
        const auto elements = WindowElements::open();
        for (const auto& window : windows) {
            const auto folder = typedFolder(*elements, window);
            if (!folder.isEmpty())
                folders.append(QString::fromLatin1(FileAddress::ofPath(folder)));
        }
    } catch (const std::exception& error) {
        Log::warning("[FileManagerProgram] Unknown folders: ", error);
    }
    return folders;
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
        return typedFolders(windows);
    const QDBusReply<QStringList> reply = QDBusConnection::sessionBus().call(
        ThunarLibrary::question("ShownFolders"), QDBus::Block, longestAnswer);
    // One that was open before our library was there is often restarted for it.
    return reply.isValid() ? reply.value() : typedFolders(windows);
}
