/*
 * Keeps the widths that the user chose apart from those that fit at the moment. Moving a handle
 * notes the present sizes as chosen, fits them and starts the timer that saves them. Resizing only
 * fits the chosen widths anew and doesn't overwrite them. addPanes() comes before restoreWidths(),
 * which reads the saved list.
 */
#include "Common/Views/PaneSplitter.h"

#include "Platform/Base/Session/UserDefaults.h"
#include "Platform/Desktop/Look/SystemColor.h"

#include <QPainter>

namespace {

class Line : public QSplitterHandle {
public:
    using QSplitterHandle::QSplitterHandle;

protected:
    void paintEvent(QPaintEvent*) override
    {
        QPainter(this).fillRect(rect(), SystemColor(SystemColor::Separator).color());
    }
};

}

PaneSplitter::PaneSplitter(QString autosaveName, const PaneWidths& minimums)
    : m_autosaveName(std::move(autosaveName))
    , m_minimums(minimums)
    , m_chosen(minimums)
{
    setHandleWidth(1);
    setChildrenCollapsible(false);
    // Each move starts the 400 ms again, so a drag is saved once it rests.
    m_saving.setSingleShot(true);
    m_saving.setInterval(400);
    connect(&m_saving, &QTimer::timeout, this, &PaneSplitter::saveWidths);
    connect(this, &QSplitter::splitterMoved, this, [this] {
        noteWidths();
        fit();
        m_saving.start();
    });
}

PaneSplitter::~PaneSplitter()
{
    // The timer ends with the splitter, so a move that still waits is saved now.
    if (m_saving.isActive())
        saveWidths();
}

void PaneSplitter::addPanes(const std::array<QWidget*, 3>& panes)
{
    // The middle one goes below its minimum where the window is narrower than all of them: so they
    // are seen whole on a screen of 1366 pixels that shows everything one and a half times as
    // large.
    const PaneWidths reserves { 0, 25, 0 };
    for (size_t pane = 0; pane < panes.size(); ++pane) {
        panes[pane]->setMinimumWidth(m_minimums[pane] - reserves[pane]);
        addWidget(panes[pane]);
    }
}

void PaneSplitter::restoreWidths()
{
    const auto saved = UserDefaults::standard().value(m_autosaveName);
    const auto list = saved ? saved->list() : std::nullopt;
    // A list of another length is ignored and the minimums stay. An entry that isn't a number
    // becomes 0, which fitted() raises to the minimum.
    if (list && list->size() == qsizetype(m_chosen.size()))
        std::ranges::transform(*list, m_chosen.begin(),
            [](const Value& width) { return int(width.integer().value_or(0)); });
    fit();
}

QSplitterHandle* PaneSplitter::createHandle() { return new Line(orientation(), this); }

void PaneSplitter::resizeEvent(QResizeEvent* event)
{
    QSplitter::resizeEvent(event);
    fit();
}

void PaneSplitter::noteWidths()
{
    const auto now = sizes();
    std::copy_n(now.begin(), std::min<size_t>(now.size(), m_chosen.size()), m_chosen.begin());
}

void PaneSplitter::fit()
{
    // Two handles of 1 pixel leave 998 of 1000 for three panes.
    const auto room = width() - handleWidth() * (count() - 1);
    const auto fitting = fitted(m_chosen, m_minimums, room);
    setSizes({ fitting.begin(), fitting.end() });
}

void PaneSplitter::saveWidths()
{
    Value::List list;
    for (const auto width : m_chosen)
        list.append(width);
    UserDefaults::standard().setValue(m_autosaveName, list);
}
