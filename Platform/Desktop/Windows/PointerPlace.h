#pragma once

#include <QPoint>

/// Where the pointer is, in the server's pixels. On the main thread.
QPoint pointerPlace();
