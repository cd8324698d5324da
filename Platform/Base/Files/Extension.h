#pragma once

#include <algorithm>
#include <QStringView>

/// Where the extension of a name begins, its dot included; the end of the name without one. A dot
/// at the very beginning or end starts none, and none before a blank, as in "Dr. Meier".
inline qsizetype extensionStart(QStringView name)
{
    const auto dot = name.lastIndexOf(QLatin1Char('.'));
    const bool isExtension = dot > 0 && dot < name.size() - 1
        && std::ranges::none_of(name.sliced(dot), [](QChar letter) { return letter.isSpace(); });
    return isExtension ? dot : name.size();
}

/// Without its dot.
inline QString extensionOf(const QString& name) { return name.mid(extensionStart(name) + 1); }
