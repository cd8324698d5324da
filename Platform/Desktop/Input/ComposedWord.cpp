/*
 * Follows the input method events of the whole application without holding any back: text in
 * composition opens the word, its end or a new focus closes it.
 */
#include "Platform/Desktop/Input/ComposedWord.h"

#include <QCoreApplication>
#include <QInputMethodEvent>

ComposedWord::ComposedWord() { QCoreApplication::instance()->installEventFilter(this); }

bool ComposedWord::eventFilter(QObject*, QEvent* event)
{
    if (event->type() == QEvent::InputMethod)
        m_isOpen = !static_cast<const QInputMethodEvent&>(*event).preeditString().isEmpty();
    else if (event->type() == QEvent::FocusIn)
        m_isOpen = false;
    return false;
}
