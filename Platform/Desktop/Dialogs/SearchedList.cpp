/*
 * Keeps the keyboard focus in a search field while the keys that move through a list reach the
 * list below it, and tells which texts match the typed words. An event filter on the field passes
 * those key presses on and swallows them, so that the field doesn't act on them as well. The text
 * and the words go through the same conversion before they are compared.
 */
#include "Platform/Desktop/Dialogs/SearchedList.h"

#include "Platform/Base/Localized.h"
#include "Platform/Base/Values/SearchedText.h"
#include "Platform/Desktop/Look/ApplicationStyle.h"
#include "Platform/Desktop/Look/ScreenReader.h"

#include <algorithm>
#include <array>
#include <QCoreApplication>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QListView>
#include <QVBoxLayout>

namespace {

class ArrowKeys : public QObject {
public:
    ArrowKeys(QLineEdit& searchField, QListView& list)
        : QObject(&searchField)
        , m_list(list)
    {
        searchField.installEventFilter(this);
    }

    bool eventFilter(QObject*, QEvent* event) override
    {
        if (event->type() != QEvent::KeyPress || !moves(static_cast<QKeyEvent&>(*event)))
            return false;
        QCoreApplication::sendEvent(&m_list, event);
        return true;
    }

private:
    bool moves(const QKeyEvent& event) const
    {
        const bool isSideways = event.key() == Qt::Key_Left || event.key() == Qt::Key_Right;
        // In a single column the cursor keeps these two.
        return movesThroughList(event)
            || (isSideways && m_list.viewMode() == QListView::IconMode
                && !(event.modifiers() & ~Qt::KeypadModifier));
    }

    // Not owned. The filter is a child of the search field and lives as long as that, so the list
    // must still exist whenever the field gets a key.
    QListView& m_list;
};

}

bool movesThroughList(const QKeyEvent& key)
{
    constexpr std::array keys { Qt::Key_Up, Qt::Key_Down, Qt::Key_PageUp, Qt::Key_PageDown };
    return std::ranges::count(keys, key.key()) > 0
        && !(key.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier));
}

void sendArrowKeys(QLineEdit& searchField, QListView& list)
{
    list.setProperty(searchedListProperty, true);
    new ArrowKeys(searchField, list);
}

bool containsWords(const QString& text, const QString& words)
{
    // Every word has to occur, but may be part of a longer one. An empty search splits into a
    // single empty word, which each text contains, so nothing is filtered out.
    return std::ranges::all_of(searched(words).simplified().split(' '),
        [where = searched(text)](const QString& word) { return where.contains(word); });
}

QLabel* makeNothingFound(QListView& list)
{
    auto* text = new QLabel(localized("没有匹配的项目"));
    text->setForegroundRole(QPalette::PlaceholderText);
    text->setAlignment(Qt::AlignCenter);
    text->setWordWrap(true);
    text->setProperty(searchMessageProperty, true);
    // Hidden before it joins the layout, or it would appear together with the list. The layout
    // makes the list its parent.
    text->hide();
    (new QVBoxLayout(&list))->addWidget(text);
    return text;
}
