#pragma once

#include "Platform/Base/Queues/Rx.h"

#include <QLineEdit>

class QAbstractItemView;

/// Searches a list while the user types. Its button and Escape empty it.
class SearchField : public QLineEdit {
    Q_OBJECT
public:
    explicit SearchField(const QString& placeholder, QWidget* parent = nullptr);

    /// The text after each pause in typing, or when the user goes on to the list. For one caller.
    Observable<QString> keywords(std::chrono::milliseconds pause, Clock& clock = Clock::system());

    /// The keys that go up and down lead into this list.
    void setList(QAbstractItemView& list) { m_list = &list; }
    /// For the command that searches: what is typed next replaces the text.
    void start();

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    void search();
    void enterList(QKeyEvent& key);

    QAbstractItemView* m_list = nullptr;
    Subject<QString> m_keywords;
    bool m_isSearchDue = false;
    DisposeBag m_pause;
};
