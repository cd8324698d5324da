#include "Platform/Base/Session/LoginItem.h"

#include "Platform/Base/Bundle.h"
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
        Files::makeFolder(path.section('/', 0, -2));
        if (!Files::exists(path) || Files::contents(path) != entry())
            Files::replaceContents(path, entry());
    });
    if (!outcome)
        Log::warning("[LoginItem] ", outcome.error());
    return outcome;
}

bool LoginItem::isEnabled()
{
    const auto path = entryPath();
    if (!Files::exists(path))
        return false;
    const auto lines = Files::contents(path).split('\n');
    // An entry may start another copy, and the desktop's settings switch one off with "Hidden".
    const auto own = entry().split('\n');
    const auto command = std::ranges::find_if(
        own, [](const QByteArray& line) { return line.startsWith("Exec="); });
    return lines.contains(*command) && !lines.contains("Hidden=true");
}
