#include "Platform/Desktop/Dialogs/SearchedList.h"

#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Look/ApplicationStyle.h"
#include "Platform/Desktop/Look/ScreenReader.h"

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
        const auto key = event.key();
        const bool isSideways = key == Qt::Key_Left || key == Qt::Key_Right;
        const bool isArrow = isSideways || key == Qt::Key_Up || key == Qt::Key_Down;
        // In a single column the cursor keeps the other two.
        const bool isUsed = !isSideways || m_list.viewMode() == QListView::IconMode;
        return isArrow && isUsed && !(event.modifiers() & ~Qt::KeypadModifier);
    }

    QListView& m_list;
};

}

void sendArrowKeys(QLineEdit& searchField, QListView& list)
{
    list.setProperty(searchedListProperty, true);
    new ArrowKeys(searchField, list);
}

QLabel* makeNothingFound(QListView& list)
{
    auto* text = new QLabel(localized("没有匹配的项目"));
    text->setForegroundRole(QPalette::PlaceholderText);
    text->setAlignment(Qt::AlignCenter);
    text->setWordWrap(true);
    text->setProperty(searchMessageProperty, true);
    text->hide();
    (new QVBoxLayout(&list))->addWidget(text);
    return text;
}
