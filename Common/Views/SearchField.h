#pragma once

#include "Platform/Base/Queues/Rx.h"

#include <QLineEdit>

/// Searches a list while the user types. Its button and Escape empty it.
class SearchField : public QLineEdit {
    Q_OBJECT
public:
    explicit SearchField(const QString& placeholder, QWidget* parent = nullptr);

    /// The text after each pause in typing.
    Observable<QString> keywords(
        std::chrono::milliseconds pause, Clock& clock = Clock::system()) const;

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    Subject<QString> m_texts;
};
