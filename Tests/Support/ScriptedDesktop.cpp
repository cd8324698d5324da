#include "Tests/Support/ScriptedDesktop.h"

#include "Platform/Base/Queues/MainQueue.h"

#include <algorithm>
#include <QApplication>
#include <QTimer>
#include <QUrl>
#include <QWidget>

void ScriptedPasteboard::setByAnotherProgram(const QList<Content>& contents)
{
    change({ contents, std::nullopt }, false);
}

std::optional<QStringList> ScriptedPasteboard::types() const
{
    QStringList types;
    for (const auto& content : m_data.contents)
        types.append(content.type);
    if (m_data.image)
        types.append("application/x-qt-image");
    return types;
}

std::optional<QString> ScriptedPasteboard::text() const
{
    const auto text = data("text/plain");
    return text ? std::optional(QString::fromUtf8(*text)) : std::nullopt;
}

std::optional<QByteArray> ScriptedPasteboard::data(const QString& type) const
{
    const auto content = std::ranges::find(m_data.contents, type, &Content::type);
    return content == m_data.contents.end() ? std::nullopt : std::optional(content->data);
}

void ScriptedPasteboard::setText(const QString& text)
{
    change({ { { "text/plain", text.toUtf8() } }, std::nullopt }, true);
}

void ScriptedPasteboard::setContents(const QList<Content>& contents)
{
    change({ contents, std::nullopt }, true);
}

void ScriptedPasteboard::setCutFiles(const QStringList& paths)
{
    QByteArrayList lines { "cut" };
    for (const auto& path : paths)
        lines.append(QUrl::fromLocalFile(path).toEncoded());
    setContents({ { "x-special/gnome-copied-files", lines.join('\n') } });
}

Disposable ScriptedPasteboard::observeChanges(std::function<void(bool isOurs)> changed)
{
    return m_changes.subscribe(std::move(changed));
}

void ScriptedPasteboard::change(const Snapshot& data, bool isOurs)
{
    m_data = data;
    m_isOurs = isOurs;
    ++m_changeCount;
    m_changes.send(isOurs);
}

PointerTap::Answer ScriptedDesktop::press(int button, const QPoint& point)
{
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
        if (record.kind != InputPoster::Record::Kind::ButtonDown)
            continue;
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
    ++copyCommands;
    const auto selection = selections.constFind(active.value_or(0));
    if (selection == selections.constEnd() || !selection->delay)
        return true;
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
    const QIcon& icon, const QString& toolTip, StatusIcon::ClickHandler clicked)
{
    class Item : public StatusIcon::Item {
    public:
        Item(ScriptedDesktop& desktop, ShownIcon icon)
            : m_desktop(desktop)
            , m_icon(std::make_shared<ShownIcon>(std::move(icon)))
        {
            m_desktop.statusIcons.append(m_icon);
        }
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

namespace {

std::optional<MenuEntry> findEnabled(const Menu& menu, const QString& title)
{
    for (const auto& entry : menu.entries) {
        if (!entry.enabled)
            continue;
        if (entry.submenu) {
            if (const auto found = findEnabled(*entry.submenu, title))
                return found;
        } else if (entry.title == title) {
            return entry;
        }
    }
    return std::nullopt;
}

}

std::optional<MenuEntry> ScriptedMenus::popUp(const Menu& menu, const QPoint& point)
{
    shown.append(menu);
    points.append(point);
    if (whileOpen)
        whileOpen();
    return choice.isEmpty() ? std::nullopt : findEnabled(menu, choice);
}

std::optional<MenuEntry> ObservedMenus::popUp(const Menu& menu, const QPoint& point)
{
    shown.append(menu);
    // Runs in the menu's own event loop.
    QTimer::singleShot(0, [this] {
        if (whileOpen)
            whileOpen();
        else if (auto* popup = QApplication::activePopupWidget())
            popup->close();
    });
    return MenuView::real().popUp(menu, point);
}

QStringList titles(const Menu& menu)
{
    QStringList titles;
    for (const auto& entry : menu.entries) {
        if (entry.isHidden)
            continue;
        titles.append(entry.kind == MenuEntry::Kind::Separator ? "-" : entry.title);
        if (entry.submenu)
            titles.last() += " [" + ::titles(*entry.submenu).join(", ") + ']';
    }
    return titles;
}
