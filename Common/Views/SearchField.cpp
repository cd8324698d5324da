#include "Common/Views/SearchField.h"

#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/SymbolIcon.h"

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

void SearchField::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_Escape && !text().isEmpty())
        clear();
    else
        QLineEdit::keyPressEvent(event);
}
