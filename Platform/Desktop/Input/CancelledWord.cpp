#include "Platform/Desktop/Input/CancelledWord.h"

#include <QCoreApplication>
#include <QInputMethodEvent>

namespace {

/// In milliseconds. A word that is chosen is hidden, too, but then inserted at once.
constexpr int longestPause = 200;

}

CancelledWord::CancelledWord()
{
    if (qgetenv("QT_IM_MODULE") == "ibus")
        QCoreApplication::instance()->installEventFilter(this);
}

bool CancelledWord::eventFilter(QObject*, QEvent* event)
{
    if (event->type() != QEvent::InputMethod)
        return false;
    const auto& input = static_cast<const QInputMethodEvent&>(*event);
    if (!input.preeditString().isEmpty()) {
        m_word = input.preeditString();
        m_hidden.invalidate();
        return false;
    }
    if (input.commitString().isEmpty()) {
        if (!m_hidden.isValid())
            m_hidden.start();
        return false;
    }
    const bool isCancelled
        = m_hidden.isValid() && m_hidden.hasExpired(longestPause) && input.commitString() == m_word;
    m_word.clear();
    m_hidden.invalidate();
    return isCancelled;
}
