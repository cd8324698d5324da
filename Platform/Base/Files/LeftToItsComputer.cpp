/*
 * Judges by the last part of the path alone, minding upper and lower case, without looking at the
 * disk: /a/b~/c is judged as c, which doesn't match.
 */
#include "Platform/Base/Files/LeftToItsComputer.h"

#include <QStringList>

bool isLeftToItsComputer(const QString& path)
{
    static const QStringList notes { ".DS_Store", ".directory", "Thumbs.db", "desktop.ini" };
    const auto name = path.section('/', -1);
    return name.startsWith(".~lock.") || name.startsWith("~$") || name.endsWith('~')
        || name.endsWith(".swp") || name.endsWith(".kate-swp") || name.endsWith(".tmp")
        || name.startsWith("._") || name.startsWith(".#")
        || (name.startsWith('#') && name.endsWith('#')) || notes.contains(name);
}
