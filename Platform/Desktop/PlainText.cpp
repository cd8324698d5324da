#include "Platform/Desktop/PlainText.h"

#include <QRegularExpression>

QString PlainText::wrapping(QString text)
{
    // After a run that is longer than any word comes an invisible place to break.
    static const QRegularExpression longRun(QStringLiteral("([\\x21-\\x7e]{16})(?=[\\x21-\\x7e])"));
    return text.replace(longRun, QStringLiteral("\\1\u200b"));
}
