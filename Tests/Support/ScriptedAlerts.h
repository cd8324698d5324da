#pragma once

#include "Platform/Desktop/Dialogs/Alert.h"
#include "Tests/Support/Substitute.h"

#include <deque>
#include <mutex>
#include <QList>

/// Answers alerts in the user's place, and keeps what was asked. An alert without a prepared answer
/// fails the test, and goes on with its last button, the one that usually changes nothing.
class ScriptedAlerts : public AlertPresenter {
public:
    /// Presses this button of the next question that has no answer yet; `fill` may first work with
    /// the accessory, on the main thread.
    void answerNext(const QString& button, std::function<void(QWidget&)> fill = {});

    /// Presses this button wherever no other answer is prepared; an empty name presses none.
    void answerAll(const QString& button);

    /// What happens while a question is open.
    std::function<void()> meanwhile = [] {};

    /// All alerts so far.
    QList<Alert> asked() const;
    /// The message of the last one.
    QString lastMessage() const;

    int ask(const Alert& alert) override;

private:
    struct Reply {
        QString button;
        std::function<void(QWidget&)> fill;
    };

    mutable std::mutex m_mutex;
    std::deque<Reply> m_replies;
    QString m_usualButton;
    QList<Alert> m_asked;
    Substitute<AlertPresenter> m_substitute { *this };
};
