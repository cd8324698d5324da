/*
 * Asks the X server where the pointer is, or Qt when there is no display or no reply.
 */
#include "Platform/Desktop/Windows/PointerPlace.h"

#include "Platform/Desktop/Windows/XDisplay.h"

#include <QCursor>

QPoint pointerPlace()
{
    const auto display = XDisplay::ofApplication();
    const auto pointer = display ? display->pointer() : nullptr;
    return pointer ? QPoint(pointer->root_x, pointer->root_y) : QCursor::pos();
}
