#pragma once

#include <QPoint>

/// Where the pointer is, in the server's pixels. From any thread in an X11 session.
QPoint pointerPlace();
