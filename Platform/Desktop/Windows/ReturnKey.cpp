/*
 * A filter on the application takes Return from certain controls and lets it rise to the dialog,
 * whose default button then gets it.
 */
#include "Platform/Desktop/Windows/ReturnKey.h"

#include <algorithm>
#include <QApplication>
#include <QComboBox>
#include <QDialog>
#include <QKeyEvent>
#include <QPushButton>

namespace {

// Check boxes, radio buttons and tool buttons count, and lists without a text field. Push buttons
// keep Return for themselves.
bool wouldTakeReturn(const QObject* control)
{
    if (const auto* list = qobject_cast<const QComboBox*>(control))
        return !list->isEditable();
    return qobject_cast<const QAbstractButton*>(control)
        && !qobject_cast<const QPushButton*>(control);
}

bool hasDefaultButton(const QWidget& window)
{
    return qobject_cast<const QDialog*>(&window)
        && std::ranges::any_of(window.findChildren<QPushButton*>(), &QPushButton::isDefault);
}

class ReturnKey : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject* watched, QEvent* event) override
    {
        if (event->type() != QEvent::KeyPress || !wouldTakeReturn(watched))
            return false;
        const auto key = static_cast<QKeyEvent*>(event)->key();
        // Without a default button in its dialog the control keeps the key. The cast holds, as
        // wouldTakeReturn lets only widgets through.
        if ((key != Qt::Key_Return && key != Qt::Key_Enter)
            || !hasDefaultButton(*static_cast<QWidget*>(watched)->window()))
            return false;
        // It goes on to what the control lies in.
        event->ignore();
        return true;
    }
};

}

void keepReturnForDefaultButtons() { qApp->installEventFilter(new ReturnKey(qApp)); }
