#include "Platform/Desktop/Look/ReadableText.h"

#include <QCoreApplication>
#include <QFocusEvent>
#include <QInputMethodQueryEvent>
#include <QKeyEvent>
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

/// At scales such as 1.25 even a cursor without a width is drawn, so the text is one without
/// cursor.
void setCursorUse(QObject& view, bool isUsed)
{
    const Qt::TextInteractionFlags byMouse(Qt::TextSelectableByMouse);
    view.setProperty("textInteractionFlags",
        QVariant::fromValue(isUsed ? byMouse | Qt::TextSelectableByKeyboard : byMouse));
}

class CursorHiding : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject* watched, QEvent* event) override
    {
        const auto isKey = movesCursor(*event);
        const auto& view = static_cast<const QWidget&>(*watched);
        if (!m_isUsed && (isKey || isReachedByKeys(view, *event))) {
            m_isUsed = true;
            setCursorUse(*watched, true);
            // Only a text that gets the keys begins to show its cursor.
            QFocusEvent focus(QEvent::FocusIn, Qt::OtherFocusReason);
            if (isKey)
                QCoreApplication::sendEvent(watched, &focus);
        }
        return false;
    }

private:
    /// Others, such as Alt and Tab, only lead away from the text.
    static bool movesCursor(const QEvent& event)
    {
        if (event.type() != QEvent::ShortcutOverride && event.type() != QEvent::KeyPress)
            return false;
        const auto key = static_cast<const QKeyEvent&>(event).key();
        return key >= Qt::Key_Home && key <= Qt::Key_PageDown;
    }

    /// In a text without a frame nothing else tells that it has the keys.
    static bool isReachedByKeys(const QWidget& view, const QEvent& event)
    {
        // A dialog that opens tells its first control so before it has the keys.
        if (event.type() != QEvent::FocusIn || !view.hasFocus())
            return false;
        const auto reason = static_cast<const QFocusEvent&>(event).reason();
        return reason == Qt::TabFocusReason || reason == Qt::BacktabFocusReason;
    }

    bool m_isUsed = false;
};

}

void refuseInputMethods(QWidget& view) { view.installEventFilter(new InputMethodRefusal(&view)); }

void hideUnusedCursor(QWidget& view)
{
    setCursorUse(view, false);
    view.installEventFilter(new CursorHiding(&view));
}
