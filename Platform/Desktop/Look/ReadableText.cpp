#include "Platform/Desktop/Look/ReadableText.h"

#include <QInputMethodQueryEvent>
#include <QWidget>

namespace {

class InputMethodRefusal : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject*, QEvent* event) override
    {
        if (event->type() == QEvent::InputMethodQuery) {
            static_cast<QInputMethodQueryEvent*>(event)->setValue(Qt::ImEnabled, false);
            return true;
        }
        return event->type() == QEvent::InputMethod;
    }
};

}

void refuseInputMethods(QWidget& view) { view.installEventFilter(new InputMethodRefusal(&view)); }
