#include "Tests/Support/ScriptedAlerts.h"

#include "Platform/Base/MainQueue.h"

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
    const int last = std::max(int(alert.buttons.size()) - 1, 0);
    Reply reply;
    {
        std::scoped_lock lock(m_mutex);
        m_asked.append(alert);
        if (m_replies.empty()) {
            const auto usual = alert.buttons.indexOf(m_usualButton);
            return usual < 0 ? last : int(usual);
        }
        reply = std::move(m_replies.front());
        m_replies.pop_front();
    }
    if (reply.fill && alert.accessory) {
        MainQueue::sync([&] {
            const std::unique_ptr<QWidget> accessory(alert.accessory());
            reply.fill(*accessory);
        });
    }
    const auto index = alert.buttons.indexOf(reply.button);
    if (index < 0 && !alert.buttons.isEmpty())
        qCritical("No button \"%s\" in the alert \"%s\"", qUtf8Printable(reply.button),
            qUtf8Printable(alert.message));
    return index < 0 ? last : int(index);
}
