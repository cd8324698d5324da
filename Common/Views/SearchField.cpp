#include "Common/Views/SearchField.h"

#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/SymbolIcon.h"

#include <QAbstractItemView>
#include <QAction>
#include <QKeyEvent>

SearchField::SearchField(const QString& placeholder, QWidget* parent)
    : QLineEdit(parent)
{
    setPlaceholderText(placeholder);
    setAccessibleName(placeholder);
    setFont(Appearance::font());
    setClearButtonEnabled(true);
    addAction(symbolIcon("magnifyingglass", SystemColor::SecondaryLabel), LeadingPosition);
    connect(
        this, &QLineEdit::textChanged, this, [this](const QString& text) { m_texts.send(text); });
}

Observable<QString> SearchField::keywords(std::chrono::milliseconds pause, Clock& clock) const
{
    return m_texts.asObservable().debounce(pause, clock);
}

void SearchField::start()
{
    setFocus(Qt::ShortcutFocusReason);
    selectAll();
}

void SearchField::enterList()
{
    m_list->setFocus(Qt::TabFocusReason);
    if (!m_list->selectionModel()->hasSelection())
        m_list->setCurrentIndex(m_list->model()->index(0, 0));
}

void SearchField::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_Escape && !text().isEmpty())
        clear();
    else if (event->key() == Qt::Key_Down && m_list && m_list->isVisible()
        && m_list->model()->rowCount() > 0)
        enterList();
    else
        QLineEdit::keyPressEvent(event);
}
