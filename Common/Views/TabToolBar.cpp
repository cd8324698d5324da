#include "Common/Views/TabToolBar.h"

#include <QEvent>
#include <QScopedValueRollback>

TabToolBar::TabToolBar(int pictureSize, QWidget* parent)
    : QToolBar(parent)
{
    setToolButtonStyle(Qt::ToolButtonTextUnderIcon);
    setIconSize({ pictureSize, pictureSize });
    setMovable(false);
    setFloatable(false);
    // A right click would offer to hide it.
    setContextMenuPolicy(Qt::PreventContextMenu);
}

void TabToolBar::addTab(const QIcon& picture, const QString& label)
{
    auto* entry = new QAction(picture, label, this);
    entry->setCheckable(true);
    entry->setChecked(m_tabs.actions().isEmpty());
    // Its button is one of several from the beginning; screen readers ask only once.
    m_tabs.addAction(entry);
    addAction(entry);
    // Assistive technology switches a button without a click.
    connect(entry, &QAction::toggled, this, [this, entry](bool isChosen) {
        // A click takes no keys. On another tab, Space would lead back to that.
        if (isChosen && isAncestorOf(window()->focusWidget()))
            widgetForAction(entry)->setFocus();
        if (isChosen && !m_isMarking)
            Q_EMIT tabChosen(int(m_tabs.actions().indexOf(entry)));
    });
    widen(entry);
}

QAction* TabToolBar::addFarEntry(const QIcon& picture, const QString& label)
{
    if (!m_hasFarEntries) {
        auto* space = new QWidget;
        space->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
        addWidget(space);
        m_hasFarEntries = true;
    }
    auto* entry = addAction(picture, label);
    widen(entry);
    return entry;
}

void TabToolBar::selectTab(int index)
{
    const QScopedValueRollback marking(m_isMarking, true);
    m_tabs.actions().at(index)->setChecked(true);
}

void TabToolBar::widen(QAction* entry)
{
    auto* button = widgetForAction(entry);
    // Short and long labels get the same room.
    button->setMinimumWidth(iconSize().width() < 32 ? 72 : 84);
    // The toolkit leaves its toolbars to the mouse.
    button->setFocusPolicy(Qt::TabFocus);
    button->installEventFilter(this);
}

bool TabToolBar::eventFilter(QObject* watched, QEvent* event)
{
    // The toolkit's tool tips only repeat the labels.
    return event->type() == QEvent::ToolTip || QToolBar::eventFilter(watched, event);
}
