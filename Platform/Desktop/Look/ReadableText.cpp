#include "Platform/Desktop/Look/ReadableText.h"

#include <QFocusEvent>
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

constexpr auto cursorWidth = "cursorWidth";

class CursorHiding : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject* watched, QEvent* event) override
    {
        const auto& view = static_cast<const QWidget&>(*watched);
        if (event->type() == QEvent::KeyPress || isReachedByKeys(view, *event)) {
            constexpr int usual = -1;
            watched->setProperty(cursorWidth, usual);
        }
        return false;
    }

private:
    /// In a text without a frame nothing else tells that it has the keys.
    static bool isReachedByKeys(const QWidget& view, const QEvent& event)
    {
        // A dialog that opens tells its first control so before it has the keys.
        if (event.type() != QEvent::FocusIn || !view.hasFocus())
            return false;
        const auto reason = static_cast<const QFocusEvent&>(event).reason();
        return reason == Qt::TabFocusReason || reason == Qt::BacktabFocusReason;
    }
};

}

void refuseInputMethods(QWidget& view) { view.installEventFilter(new InputMethodRefusal(&view)); }

void hideUnusedCursor(QWidget& view)
{
    view.setProperty(cursorWidth, 0);
    view.installEventFilter(new CursorHiding(&view));
}
