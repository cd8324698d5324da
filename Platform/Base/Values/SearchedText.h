#pragma once

#include <QString>

/// A text as searches compare it: in whatever case, and with wide signs, such as those of Chinese
/// keyboards, like narrow ones.
inline QString searched(const QString& text)
{
    return text.normalized(QString::NormalizationForm_KC).toLower();
}
