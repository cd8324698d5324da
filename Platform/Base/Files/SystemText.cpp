#include "Platform/Base/Files/SystemText.h"

#include <QFile>

QString systemText(const QString& path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return {};
    auto bytes = file.readAll();
    // Texts from the firmware of small machines end with a null character.
    while (bytes.endsWith('\0'))
        bytes.chop(1);
    return QString::fromUtf8(bytes).trimmed();
}
