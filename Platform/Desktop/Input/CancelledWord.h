#pragma once

#include <QElapsedTimer>
#include <QObject>

/// Keeps a word out of its field that the user has cancelled while it was composed. IBus hides it
/// then, but Qt 6.4 would still insert it when the field is left.
class CancelledWord : public QObject {
    Q_OBJECT
public:
    CancelledWord();

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    /// What was seen in a field last.
    QString m_word;
    /// Since it can't be seen any more.
    QElapsedTimer m_hidden;
};
