#pragma once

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
    /// Can it be seen no more?
    bool m_isHidden = false;
    /// Was the last event a message from the session's bus?
    bool m_isMessage = false;
};
