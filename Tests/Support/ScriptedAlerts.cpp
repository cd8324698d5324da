/*
 * Answers alerts with the prepared replies, first in, first out, and with the usual button when
 * none is left. One mutex guards the replies, the usual button and the alerts asked so far. `ask`
 * releases it before it calls `fill` or `meanwhile`, so these may use the object again without a
 * deadlock.
 */
#include "Tests/Support/ScriptedAlerts.h"

#include "Platform/Base/Queues/MainQueue.h"

#include <QTest>
#include <QWidget>

void ScriptedAlerts::answerNext(const QString& button, std::function<void(QWidget&)> fill)
{
    std::scoped_lock lock(m_mutex);
    m_replies.push_back({ button, std::move(fill) });
}

void ScriptedAlerts::answerAll(const QString& button)
{
    std::scoped_lock lock(m_mutex);
    m_usualButton = button;
}

QList<Alert> ScriptedAlerts::asked() const
{
    std::scoped_lock lock(m_mutex);
    return m_asked;
}

QString ScriptedAlerts::lastMessage() const
{
    std::scoped_lock lock(m_mutex);
    return m_asked.isEmpty() ? QString() : m_asked.last().message;
}

int ScriptedAlerts::ask(const Alert& alert)
{
    // An alert without buttons counts as having this single one, so a reply has to name it.
    const auto buttons = alert.buttons.isEmpty() ? QStringList("好") : alert.buttons;
    Reply reply;
    {
        std::scoped_lock lock(m_mutex);
        m_asked.append(alert);
        if (m_replies.empty()) {
            reply.button = m_usualButton;
        } else {
            reply = std::move(m_replies.front());
            m_replies.pop_front();
        }
    }
    if (reply.fill && alert.accessory) {
        MainQueue::sync([&] {
            // The widget goes at the end of this block, so `fill` must not keep the reference.
            const std::unique_ptr<QWidget> accessory(alert.accessory());
            reply.fill(*accessory);
        });
    }
    meanwhile();
    if (!buttons.contains(reply.button)) {
        const auto problem = reply.button.isEmpty()
            ? QString("Unexpected alert")
            : "No button \"" + reply.button + "\" in the alert";
        const auto texts = QStringList { alert.message, alert.detail, buttons.join(" | ") };
        QTest::qFail(qUtf8Printable(problem + ": " + texts.join(" / ")), __FILE__, __LINE__);
        // `qFail` returns, so the caller still needs an answer: of three buttons, index 2.
        return int(buttons.size()) - 1;
    }
    return int(buttons.indexOf(reply.button));
}
