#include "Platform/Desktop/Dialogs/AlertTexts.h"

#include "Platform/Base/Log.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Look/ReadableText.h"

#include <algorithm>
#include <cmath>
#include <QApplication>
#include <QScreen>
#include <QTextBlockFormat>
#include <QTextCursor>
#include <QTextEdit>
#include <QVBoxLayout>

namespace {

constexpr int leastTextWidth = 300;
constexpr int greatestTextWidth = 440;
/// Laying out a line without blanks takes four times as long when it is twice as long: seconds for
/// a file of JSON.
constexpr qsizetype longestText = 20000;

/// The buttons have to stay on the screen, also below a list or the like.
int tallestText(const Alert& alert)
{
    constexpr int least = 60;
    const int half = QGuiApplication::primaryScreen()->availableSize().height() / 2;
    return std::clamp(alert.accessory ? half - 160 : half, least, 320);
}

/// Each line would take its direction from its first letter, also where that belongs to the name of
/// a file.
void showText(QTextEdit& view, const QString& text, bool isRightToLeft)
{
    view.setPlainText(PlainText::shortened(text, longestText));
    if (isRightToLeft)
        return;
    QTextBlockFormat format;
    format.setLayoutDirection(Qt::LeftToRight);
    QTextCursor lines(view.document());
    lines.select(QTextCursor::Document);
    lines.mergeBlockFormat(format);
}

/// Plain text that can be selected.
QTextEdit* makeTextView(const QString& text, const QFont& font, bool isRightToLeft)
{
    if (text.size() > longestText)
        Log::info("[Alert] Shown in part: ", text);
    auto* view = new QTextEdit;
    view->setFont(font);
    showText(*view, text, isRightToLeft);
    makeReadable(*view);
    view->setFocusPolicy(Qt::ClickFocus);
    view->setFrameShape(QFrame::NoFrame);
    view->viewport()->setAutoFillBackground(false);
    view->setWordWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    view->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    view->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    view->document()->setDocumentMargin(0);
    return view;
}

/// The width of the longest line.
int naturalWidth(const QTextEdit& view)
{
    view.document()->setTextWidth(-1);
    return int(std::ceil(view.document()->idealWidth()));
}

/// Breaks the text anywhere. A long one scrolls, also by the keys, and then looks like a field.
void setTextWidth(QTextEdit& view, int width, int tallest)
{
    view.document()->setTextWidth(width);
    const auto height = qRound(view.document()->size().height()) + 2;
    if (height > tallest) {
        view.setVerticalScrollBarPolicy(Qt::ScrollBarAsNeeded);
        view.setFrameShape(QFrame::StyledPanel);
        view.document()->setDocumentMargin(6);
        view.setFocusPolicy(Qt::StrongFocus);
    }
    view.setFixedSize(width, std::min(height, tallest));
}

bool isScrolling(const QTextEdit& view) { return view.frameShape() != QFrame::NoFrame; }

/// A warning often ends with what to make sure of, and nobody may have to scroll for that.
void keepEndInSight(QLayout& texts, QTextEdit& view, const QString& text, int tallest)
{
    const auto gap = text.lastIndexOf(QStringLiteral("\n\n"));
    if (gap < 0)
        return;
    const bool isRightToLeft = PlainText::isRightToLeft(text);
    auto* end = makeTextView(text.mid(gap).trimmed(), view.font(), isRightToLeft);
    setTextWidth(*end, view.width(), tallest);
    if (end->height() > tallest / 3) {
        delete end;
        return;
    }
    showText(view, text.left(gap).trimmed(), isRightToLeft);
    view.setFixedHeight(tallest - end->height());
    texts.addWidget(end);
}

}

QLayout* makeAlertTexts(const Alert& alert, int leastWidth)
{
    auto* texts = new QVBoxLayout;
    texts->setSpacing(8);
    const auto font = QApplication::font();
    auto heading = font;
    heading.setBold(true);
    QList views { makeTextView(alert.message, heading, PlainText::isRightToLeft(alert.message)) };
    if (!alert.detail.isEmpty()) {
        const bool isRightToLeft = PlainText::isRightToLeft(alert.detail);
        views << makeTextView(alert.detail, font, isRightToLeft);
        // A name alone, such as an item's, stands above the text and not across from it.
        if (!isRightToLeft)
            views.first()->setAlignment(Qt::AlignLeft | Qt::AlignAbsolute);
    }
    auto width = leastWidth;
    for (const auto* view : views)
        width = std::max(width, naturalWidth(*view));
    width = std::clamp(width, leastTextWidth, greatestTextWidth);
    const int tallest = tallestText(alert);
    for (auto* view : views) {
        setTextWidth(*view, width, tallest);
        view->setAccessibleName(alert.message);
        texts->addWidget(view);
    }
    if (alert.style != Alert::Style::Information && isScrolling(*views.last()))
        keepEndInSight(*texts, *views.last(), alert.detail.trimmed(), tallest);
    return texts;
}

QString spokenText(const Alert& alert)
{
    return PlainText::shortened((alert.message + '\n' + alert.detail).trimmed(), longestText);
}
