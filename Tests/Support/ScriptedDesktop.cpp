/*
 * Plays the window system, the file manager and the panel from fields that a test fills in, and
 * records what the program does to them. Clicks reach the handler that `start` stored through
 * `press`, called by the test or, a moment later, on behalf of `post`. Copied selections arrive
 * over the main queue in the shared pasteboard, which has to be a `ScriptedPasteboard` by then.
 */
#include "Tests/Support/ScriptedDesktop.h"

#include "Platform/Base/Queues/MainQueue.h"
#include "Tests/Support/ScriptedPasteboard.h"

PointerTap::Answer ScriptedDesktop::press(int button, const QPoint& point)
{
    // Without a running tap, or for a button that it doesn't watch, the click goes on to other
    // programs.
    if (!m_handler || !watchedButtons.contains(button))
        return PointerTap::Answer::Pass;
    return m_handler({ PointerTap::Event::Kind::Press, button, point });
}

void ScriptedDesktop::switchOffTap()
{
    if (m_handler)
        m_handler({ .kind = PointerTap::Event::Kind::SwitchedOff });
}

void ScriptedDesktop::clickStatusIcon(StatusIcon::Button button, qsizetype index)
{
    // The point lies below the default `visibleArea`, whose last row is 769.
    if (index < statusIcons.size())
        statusIcons[index]->clicked(button, { 1200, 780 });
}

bool ScriptedDesktop::start(const QList<int>& buttons, PointerTap::Handler handler)
{
    // The server refuses a second grab of the same buttons.
    if (!canStart || m_handler)
        return false;
    watchedButtons = buttons;
    m_handler = std::move(handler);
    return true;
}

void ScriptedDesktop::stop()
{
    watchedButtons.clear();
    m_handler = {};
}

void ScriptedDesktop::activate(WindowId window)
{
    activated.append(window);
    active = window;
}

bool ScriptedDesktop::post(const QList<InputPoster::Record>& records)
{
    posted.append(records);
    // The server hands clicks that a program makes to the tap as well, a moment later.
    for (const auto& record : records) {
        // While the pointer is taken, clicks appear in `posted` but never come back to the tap.
        // The flag counts at the time of posting.
        if (record.kind != InputPoster::Record::Kind::ButtonDown || isPointerTaken)
            continue;
        // Deferred, so that a handler that posts a click isn't entered again before it returns.
        // The desktop has to outlive the task.
        MainQueue::post([this, record] {
            if (press(record.button, record.point) == PointerTap::Answer::Pass)
                passed.append(record.point);
        });
    }
    return true;
}

bool ScriptedDesktop::owns(const Window& window)
{
    return window.kind != Window::Kind::Desktop && fileManagers.contains(window.application);
}

bool ScriptedDesktop::copySelection()
{
    if (!canCopy)
        return false;
    // The command counts as sent even if nothing is selected or no delay is set; the pasteboard
    // then stays as it was.
    ++copyCommands;
    const auto selection = selections.constFind(active.value_or(0));
    if (selection == selections.constEnd() || !selection->delay)
        return true;
    // Takes a copy of the contents, so later changes to `selections` don't affect a copy under
    // way.
    MainQueue::postAfter(*selection->delay, [contents = selection->contents] {
        auto* pasteboard = dynamic_cast<ScriptedPasteboard*>(&Pasteboard::shared());
        Q_ASSERT(pasteboard);
        pasteboard->setByAnotherProgram(contents);
    });
    return true;
}

void ScriptedDesktop::restart(std::function<void()> ended)
{
    ++restarts;
    ended();
}

std::unique_ptr<StatusIcon::Item> ScriptedDesktop::show(
    const QString&, const QIcon& icon, const QString& toolTip, StatusIcon::ClickHandler clicked)
{
    // Shares its `ShownIcon` with `statusIcons`, so a test sees changes at once. It refers to the
    // desktop, which has to outlive it.
    class Item : public StatusIcon::Item {
    public:
        Item(ScriptedDesktop& desktop, ShownIcon icon)
            : m_desktop(desktop)
            , m_icon(std::make_shared<ShownIcon>(std::move(icon)))
        {
            m_desktop.statusIcons.append(m_icon);
        }
        // Shared pointers compare by address, so an icon with equal contents stays in the list.
        ~Item() override { m_desktop.statusIcons.removeOne(m_icon); }
        void setIcon(const QIcon& icon) override { m_icon->icon = icon; }
        void setTitle(const QString& title) override { m_icon->title = title; }
        void setToolTip(const QString& text) override { m_icon->toolTip = text; }

    private:
        ScriptedDesktop& m_desktop;
        const std::shared_ptr<ShownIcon> m_icon;
    };
    return std::make_unique<Item>(*this, ShownIcon { icon, {}, toolTip, std::move(clicked) });
}
