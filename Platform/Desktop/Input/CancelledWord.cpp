/*
 * Watches the events of the whole application when IBus is in use, and swallows the insertion of a
 * word that was shown, then hidden, and not chosen. It follows the word from one input method
 * event to the next; all other events pass.
 */
#include "Platform/Desktop/Input/CancelledWord.h"

#include <QCoreApplication>
#include <QDBusAbstractInterface>
#include <QInputMethodEvent>
#include <utility>

CancelledWord::CancelledWord()
{
    if (qgetenv("QT_IM_MODULE") == "ibus")
        QCoreApplication::instance()->installEventFilter(this);
}

bool CancelledWord::eventFilter(QObject* receiver, QEvent* event)
{
    // A word that is chosen may be hidden first, too. But then IBus inserts it, with a message.
    const bool isMessage
        = event->type() == QEvent::MetaCall && qobject_cast<QDBusAbstractInterface*>(receiver);
    // Renewed at each event, so it tells only of the one directly before.
    const bool isFromIBus = std::exchange(m_isMessage, isMessage);
    if (event->type() != QEvent::InputMethod)
        return false;
    const auto& input = static_cast<const QInputMethodEvent&>(*event);
    if (!input.preeditString().isEmpty()) {
        m_word = input.preeditString();
        m_isHidden = false;
        return false;
    }
    if (input.commitString().isEmpty()) {
        m_isHidden = true;
        return false;
    }
    // Example: "ni" is shown, an empty event hides it, and "ni" is to be inserted with no message
    // just before. That is dropped; after a message it would pass.
    const bool isCancelled = m_isHidden && !isFromIBus && input.commitString() == m_word;
    m_word.clear();
    m_isHidden = false;
    return isCancelled;
}
