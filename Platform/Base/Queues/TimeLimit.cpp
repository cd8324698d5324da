#include "Platform/Base/Queues/TimeLimit.h"

#include <QLocale>

QString TimeLimit::text(double seconds)
{
    const auto number = QString::number(seconds, 'g', QLocale::FloatingPointShortest);
    const bool hasFraction = number.contains('.') || number.contains('e');
    return "Process timed out after " + number + (hasFraction ? "s" : ".0s");
}
