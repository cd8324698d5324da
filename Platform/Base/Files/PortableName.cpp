#include "Platform/Base/Files/PortableName.h"

#include <algorithm>
#include <QRegularExpression>

namespace {

bool isForLinuxOnly(QChar letter) { return letter < ' ' || lettersForLinuxOnly.contains(letter); }

/// Unicode has a wide form of each ASCII letter, and a picture of those without a shape.
QChar lookalikeOf(QChar letter)
{
    return QChar(letter.unicode() + (letter <= ' ' ? 0x2400 : 0xfee0));
}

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
    for (auto& letter : name) {
        if (isForLinuxOnly(letter))
            letter = lookalikeOf(letter);
    }
    if (name.endsWith('.') || name.endsWith(' '))
        name.back() = lookalikeOf(name.back());
    if (isNameForLinuxOnly(name))
        name.front() = lookalikeOf(name.front());
    return name;
}
