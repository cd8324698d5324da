#include "Platform/Base/Session/LoginItem.h"

#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/FileReplacement.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"

#include <algorithm>
#include <QStandardPaths>

namespace {

QString entryPath()
{
    return QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation) + "/autostart/"
        + Bundle::main().identifier() + ".LoginHelper.desktop";
}

/// A word of a desktop entry's command line. It is read twice, as a value and as a command.
QString quoted(QString word)
{
    for (const auto* character : { "\\", "\"", "`", "$" })
        word.replace(QLatin1String(character), QLatin1String("\\") + character);
    word.replace('\\', "\\\\").replace('%', "%%");
    return '"' + word + '"';
}

QByteArray entry()
{
    return QStringLiteral("[Desktop Entry]\n"
                          "Type=Application\n"
                          "Name=%1\n"
                          "Exec=%2 %3\n"
                          "Terminal=false\n"
                          "NoDisplay=true\n")
        .arg(Bundle::main().name(), quoted(Bundle::main().program()),
            QLatin1String(LoginItem::launchArgument))
        .toUtf8();
}

/// As the desktop's settings do it.
bool isSwitchedOff(const QByteArray& entry)
{
    const auto lines = entry.split('\n');
    return lines.contains("Hidden=true") || lines.contains("X-GNOME-Autostart-enabled=false");
}

}

Outcome<void> LoginItem::setEnabled(bool enabled)
{
    const auto path = entryPath();
    auto outcome = Outcome<void>::of([&] {
        if (!enabled) {
            if (Files::isTaken(path))
                Files::remove(path);
            return;
        }
        // What the user has changed there, such as a delay, stays.
        if (isEnabled())
            return;
        Files::makeFolder(path.section('/', 0, -2));
        replaceOwnFile(path, entry());
    });
    if (!outcome)
        Log::warning("[LoginItem] ", outcome.error());
    return outcome;
}

bool LoginItem::isEnabled()
{
    const auto entryInUse = Outcome<QByteArray>::of([] { return Files::contents(entryPath()); });
    // What can't be read here starts nothing at login either.
    if (!entryInUse)
        return false;
    const auto& contents = entryInUse.value();
    // An entry may start another copy.
    const auto own = entry().split('\n');
    const auto command = std::ranges::find_if(
        own, [](const QByteArray& line) { return line.startsWith("Exec="); });
    return contents.split('\n').contains(*command) && !::isSwitchedOff(contents);
}

bool LoginItem::isSwitchedOff()
{
    const auto path = entryPath();
    const auto isOff = Outcome<bool>::of(
        [&] { return Files::exists(path) && ::isSwitchedOff(Files::contents(path)); });
    return isOff && isOff.value();
}
