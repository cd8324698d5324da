#pragma once

#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"

#include <QApplication>
#include <QEventLoop>
#include <QPointer>
#include <QWidget>

/// Shows a panel and waits for what it answers. On the main thread the active window is blocked
/// and all else goes on; another thread waits and no window is blocked.
template <class Panel, class Answered>
Answered waitForPanel(
    const Panel& panel, void (Panel::*show)(QWidget*, typename Panel::Completion) const)
{
    if (!MainQueue::isCurrent()) {
        const Answer<Answered> answer;
        MainQueue::post(AwaitedDialogs::opening([panel, show, answer] {
            (panel.*show)(nullptr, [answer](const Answered& answered) { answer.give(answered); });
        }));
        return answer.wait();
    }

    // Shared, since the panel may still be open when the program ends and the loop with it.
    const auto result = std::make_shared<std::optional<Answered>>();
    QEventLoop loop;
    auto* owner = QApplication::activeWindow();
    // The panel goes with its owner and then never answers.
    if (owner)
        QObject::connect(owner, &QObject::destroyed, &loop, &QEventLoop::quit);
    (panel.*show)(owner, [result, loop = QPointer(&loop)](const Answered& answered) {
        *result = answered;
        if (loop)
            loop->quit();
    });
    if (!*result)
        loop.exec();
    return result->value_or(Answered());
}
