/*
 * Builds the message of the error that TimeLimit::check throws.
 */
#include "Platform/Base/Queues/TimeLimit.h"

#include "Platform/Base/Values/RealText.h"

QString TimeLimit::text(double seconds)
{
    return "Process timed out after " + realText(seconds) + 's';
}
