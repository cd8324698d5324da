#pragma once

#include <QObject>

/// Knows whether the user is composing a word, which the field hasn't got yet.
class ComposedWord : public QObject {
    Q_OBJECT
public:
    ComposedWord();
    bool isOpen() const { return m_isOpen; }

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    bool m_isOpen = false;
};
