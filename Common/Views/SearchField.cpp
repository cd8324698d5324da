/*
 * A search field that sends its text once typing has paused, and hands keys that move through a
 * list over to that list. A change marks a search as due; either the end of the pause or a move
 * into the list carries it out.
 */
#include "Common/Views/SearchField.h"

#include "Platform/Desktop/Dialogs/SearchedList.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/SymbolIcon.h"

#include <QAbstractItemView>
#include <QAction>
#include <QCoreApplication>
#include <QKeyEvent>

SearchField::SearchField(const QString& placeholder, QWidget* parent)
    : QLineEdit(parent)
{
    setPlaceholderText(placeholder);
    setAccessibleName(placeholder);
    setFont(Appearance::font());
    setClearButtonEnabled(true);
    addAction(symbolIcon("magnifyingglass", SystemColor::SecondaryLabel), LeadingPosition);
}

Observable<QString> SearchField::keywords(std::chrono::milliseconds pause, Clock& clock)
{
    connect(this, &QLineEdit::textChanged, this, [this, pause, &clock] {
        m_isSearchDue = true;
        // Drops the pause of the change before. The clock is held by reference and must outlive
        // this connection.
        m_pause.clear();
        clock.callAfter(pause, [this] { search(); }).disposedBy(m_pause);
    });
    return m_keywords.asObservable();
}

void SearchField::search()
{
    // Taking the flag down first means that a search brought forward isn't sent again when the
    // pause ends.
    if (std::exchange(m_isSearchDue, false))
        m_keywords.send(text());
}

void SearchField::start()
{
    setFocus(Qt::ShortcutFocusReason);
    selectAll();
}

void SearchField::enterList(QKeyEvent& key)
{
    // A quick typist would come to a row that isn't found.
    search();
    // Checked after the search, whose receivers may have changed the rows.
    if (!m_list->isVisible() || m_list->model()->rowCount() == 0)
        return;
    m_list->setFocus(Qt::TabFocusReason);
    if (m_list->selectionModel()->hasSelection())
        QCoreApplication::sendEvent(m_list, &key);
    else
        m_list->setCurrentIndex(m_list->model()->index(0, 0));
    m_list->scrollTo(m_list->currentIndex());
}

void SearchField::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_Escape && !text().isEmpty())
        clear();
    else if (m_list && movesThroughList(*event))
        enterList(*event);
    else
        QLineEdit::keyPressEvent(event);
}
