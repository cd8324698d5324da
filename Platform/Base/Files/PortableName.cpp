#include "Platform/Base/Files/PortableName.h"

#include <algorithm>
#include <QRegularExpression>

namespace {

bool isForLinuxOnly(QChar letter) { return letter < ' ' || lettersForLinuxOnly.contains(letter); }

}

bool isNameForLinuxOnly(const QString& name)
{
    // LaTeX has a folder "aux".
    static const QRegularExpression devices(
        QStringLiteral("^(aux|con|nul|prn|com\\d|lpt\\d) *(\\.|$)"),
        QRegularExpression::CaseInsensitiveOption);
    return name.endsWith('.') || name.endsWith(' ') || name.contains(devices)
        || std::ranges::any_of(name, isForLinuxOnly);
}

QString portableName(QString name)
{
    std::ranges::replace_if(name, isForLinuxOnly, u'_');
    if (name.endsWith('.') || name.endsWith(' '))
        name.back() = u'_';
    return isNameForLinuxOnly(name) ? '_' + name : name;
}
