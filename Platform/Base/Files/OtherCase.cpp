/*
 * Compares the texts first, so that the folder is only listed when they match.
 */
#include "Platform/Base/Files/OtherCase.h"

#include "Platform/Base/Files/Files.h"

#include <QFileInfo>

bool isInOtherCase(const QString& path, const QString& item)
{
    const QFileInfo place(path);
    return path.compare(item, Qt::CaseInsensitive) == 0
        && !Files::list(place.path()).contains(place.fileName());
}
