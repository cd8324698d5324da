#include "Common/Views/PlaceholderTextView.h"

#include "Platform/Desktop/Look/Appearance.h"

#include <QFocusEvent>
#include <QPainter>
#include <QTextBlock>
#include <QTextLayout>

PlaceholderTextView::PlaceholderTextView(QWidget* parent)
    : QTextEdit(parent)
{
    setAcceptRichText(false);
    setFont(Appearance::font(12));
    // The frame draws the ground, with its soft corners.
    viewport()->setAutoFillBackground(false);
    // The hint covers more than the lines that an edit repaints.
    connect(this, &QTextEdit::textChanged, this, &PlaceholderTextView::showPlaceholder);
}

void PlaceholderTextView::setPlaceholderString(const QString& text)
{
    if (accessibleDescription() == m_placeholderString)
        setAccessibleDescription({});
    m_placeholderString = text;
    showPlaceholder();
}

void PlaceholderTextView::showPlaceholder()
{
    viewport()->update();
    if (accessibleDescription().isEmpty() || accessibleDescription() == m_placeholderString)
        setAccessibleDescription(document()->isEmpty() ? m_placeholderString : QString());
}

void PlaceholderTextView::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_Tab && event->modifiers() == Qt::ControlModifier)
        // The text's own refuses.
        QAbstractScrollArea::focusNextPrevChild(true);
    else
        QTextEdit::keyPressEvent(event);
}

void PlaceholderTextView::inputMethodEvent(QInputMethodEvent* event)
{
    QTextEdit::inputMethodEvent(event);
    // A word in the making repaints no more than its own line.
    viewport()->update();
}

void PlaceholderTextView::focusOutEvent(QFocusEvent* event)
{
    QTextEdit::focusOutEvent(event);
    // Its own context menu gives the keys back.
    if (event->reason() != Qt::PopupFocusReason)
        Q_EMIT editingFinished();
}

void PlaceholderTextView::paintEvent(QPaintEvent* event)
{
    QTextEdit::paintEvent(event);
    const auto isWordBegun = !document()->firstBlock().layout()->preeditAreaText().isEmpty();
    if (!document()->isEmpty() || isWordBegun || m_placeholderString.isEmpty())
        return;
    const auto inset = int(document()->documentMargin());
    QPainter painter(viewport());
    painter.setFont(font());
    painter.setPen(SystemColor(SystemColor::Placeholder).color());
    painter.drawText(viewport()->rect().adjusted(inset, inset, -inset, -inset),
        Qt::AlignLeft | Qt::AlignTop | Qt::TextWordWrap, m_placeholderString);
}
