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
{
    setHandleWidth(1);
    setChildrenCollapsible(false);
    m_saving.setSingleShot(true);
    m_saving.setInterval(400);
    connect(&m_saving, &QTimer::timeout, this, &PaneSplitter::saveWidths);
    connect(this, &QSplitter::splitterMoved, this, [this] {
        fit(widths());
        m_saving.start();
    });
}

PaneSplitter::~PaneSplitter()
{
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
    auto widths = m_minimums;
    const auto saved = UserDefaults::standard().value(m_autosaveName);
    const auto list = saved ? saved->list() : std::nullopt;
    if (list && list->size() == qsizetype(widths.size()))
        std::ranges::transform(*list, widths.begin(),
            [](const Value& width) { return int(width.integer().value_or(0)); });
    fit(widths);
}

QSplitterHandle* PaneSplitter::createHandle() { return new Line(orientation(), this); }

void PaneSplitter::resizeEvent(QResizeEvent* event)
{
    const auto before = widths();
    QSplitter::resizeEvent(event);
    fit(before);
}

PaneWidths PaneSplitter::widths() const
{
    auto widths = m_minimums;
    const auto sizes = this->sizes();
    std::copy_n(sizes.begin(), std::min<size_t>(sizes.size(), widths.size()), widths.begin());
    return widths;
}

void PaneSplitter::fit(const PaneWidths& widths)
{
    const auto room = width() - handleWidth() * (count() - 1);
    const auto fitting = fitted(widths, m_minimums, room);
    setSizes({ fitting.begin(), fitting.end() });
}

void PaneSplitter::saveWidths()
{
    Value::List list;
    for (const auto width : widths())
        list.append(width);
    UserDefaults::standard().setValue(m_autosaveName, list);
}
