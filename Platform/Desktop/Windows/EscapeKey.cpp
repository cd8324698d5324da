/*
 * Closes a window on an Escape press that reaches the window itself, through a filter that belongs
 * to the window and goes with it.
 */
#include "Platform/Desktop/Windows/EscapeKey.h"

#include <QKeyEvent>
#include <QWidget>

namespace {

class EscapeKey : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject* watched, QEvent* event) override
    {
        if (event->type() != QEvent::KeyPress
            || static_cast<QKeyEvent*>(event)->key() != Qt::Key_Escape)
            return false;
        static_cast<QWidget*>(watched)->close();
        return true;
    }
};

}

void closeWithEscape(QWidget& window) { window.installEventFilter(new EscapeKey(&window)); }
