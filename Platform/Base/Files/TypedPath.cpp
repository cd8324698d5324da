#include "Platform/Base/Files/TypedPath.h"

#include "Platform/Base/Files/FileAddress.h"
#include "Platform/Base/Files/StandardFolders.h"

#include <QRegularExpression>

QString typedPath(const QString& text)
{
    // Without a slash in front the marks may belong to a name.
    static const QRegularExpression quoted(R"re(^(["'])((?:~|file:/)?/(?:(?!\1).)*)\1$)re");
    const auto match = quoted.match(text);
    const auto path = match.hasMatch() ? match.captured(2) : text;
    // Some desktops copy files with their addresses as text.
    const auto copied = path.startsWith("file://") ? FileAddress::localPath(path) : std::nullopt;
    return copied.value_or(expandingTilde(path));
}
