#include "Core/UI/MenuView.h"

#include "Common/Views/KeyboardShortcut.h"
#include "Core/UI/RowIcon.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Input/PressedKey.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/ApplicationStyle.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <algorithm>
#include <QApplication>
#include <QKeyEvent>
#include <QMenu>
#include <QPointer>
#include <QScopeGuard>
#include <QScreen>
#include <QStyle>
#include <QTimer>
#include <QWheelEvent>
#include <QWindow>

using namespace std::chrono_literals;

namespace {

/// A longer title is shortened in its middle; one name could fill the screen otherwise.
constexpr int widestTitle = 480;
constexpr double headerSize = 11;

std::optional<QKeyCombination> shortcut(const MenuEntry& entry)
{
    const auto code = KeyboardShortcut::keyCodeOf(entry.keyEquivalent);
    return code ? std::optional(KeyboardShortcut(*code, entry.modifiers).keyCombination())
                : std::nullopt;
}

QString titleText(QString title, const QFont& font)
{
    // A whole file would take seconds to measure, and no letter is narrower than a pixel.
    if (title.size() > 2 * widestTitle)
        title = title.left(widestTitle) + title.right(widestTitle);
    // A tab begins the column of the shortcuts.
    for (const auto character : { '\t', '\n', '\r' })
        title.replace(character, ' ');
    title = QFontMetrics(font).elidedText(title, Qt::ElideMiddle, widestTitle);
    return title.replace('&', "&&");
}

/// A point of the server in the scaled pixels that Qt counts in.
QPoint scaledPoint(const QPoint& point)
{
    for (const auto* screen : QGuiApplication::screens()) {
        const auto geometry = screen->geometry();
        const auto ratio = screen->devicePixelRatio();
        if (QRect(geometry.topLeft(), geometry.size() * ratio).contains(point))
            return (point - geometry.topLeft()) / ratio + geometry.topLeft();
    }
    return point;
}

/// The nearest point beside the desktop's panels. From an icon in one at the bottom, QMenu would
/// open too low and hide its last entries.
QPoint besidePanels(const QPoint& point)
{
    const auto* screen = QGuiApplication::screenAt(point);
    if (!screen)
        return point;
    const auto free = screen->availableGeometry();
    return { std::clamp(point.x(), free.left(), free.right()),
        std::clamp(point.y(), free.top(), free.bottom()) };
}

/// Like a wheel at this point: steps above 0 lead towards the first entry.
void scrollMenu(QMenu& menu, const QPointF& point, int steps)
{
    QWheelEvent wheel(point, menu.mapToGlobal(point), {},
        { 0, steps * int(QWheelEvent::DefaultDeltasPerStep) }, Qt::NoButton, Qt::NoModifier,
        Qt::NoScrollPhase, false);
    QApplication::sendEvent(&menu, &wheel);
}

/// Where they lie in a menu; beyond its edges when it scrolls.
QRect entriesOf(const QMenu& menu)
{
    QRect entries;
    for (auto* action : menu.actions())
        entries |= menu.actionGeometry(action);
    return entries;
}

/// Scrolls a menu that is higher than the screen while the pointer is on one of its arrows. QMenu
/// does so only while no submenu is open; then it would open or run the entry behind the arrow.
class ArrowScrolling {
public:
    ArrowScrolling()
    {
        m_timer.setInterval(50ms);
        m_timer.callOnTimeout([this] { scroll(); });
    }

    /// Is this meant for an arrow?
    bool takes(QMenu& menu, const QMouseEvent& event)
    {
        m_menu = &menu;
        m_point = event.position();
        if (!direction(menu, m_point)) {
            m_timer.stop();
            return false;
        }
        menu.setActiveAction(nullptr);
        for (const auto* action : menu.actions()) {
            if (action->menu())
                action->menu()->hide();
        }
        if (!m_timer.isActive())
            m_timer.start();
        return true;
    }

    /// Of the arrow at this point, like that of a wheel: above 0 towards the first entry.
    static int direction(const QMenu& menu, const QPointF& point)
    {
        if (!menu.rect().contains(point.toPoint()))
            return 0;
        const auto entries = entriesOf(menu);
        int height = 0;
        for (const auto part :
            { QStyle::PM_MenuScrollerHeight, QStyle::PM_MenuVMargin, QStyle::PM_MenuPanelWidth })
            height += menu.style()->pixelMetric(part, nullptr, &menu);
        if (entries.top() < 0 && point.y() < height)
            return 1;
        const auto bottom = menu.height();
        return entries.bottom() > bottom && point.y() >= bottom - height ? -1 : 0;
    }

private:
    void scroll()
    {
        if (const auto steps = m_menu ? direction(*m_menu, m_point) : 0)
            scrollMenu(*m_menu, m_point, steps);
        else
            m_timer.stop();
    }

    QPointer<QMenu> m_menu;
    QPointF m_point;
    QTimer m_timer;
};

/// Under Wayland a menu hears of keys only while this program has them, and of clicks only above
/// its windows. Otherwise it would stay open when the user clicks beside it. A window that nobody
/// sees takes both.
class KeysOfMenu {
public:
    explicit KeysOfMenu(QMenu& menu)
    {
        if (XDisplay::hasAllWindows())
            return;
        m_window.setAttribute(Qt::WA_TranslucentBackground);
        m_window.setGeometry(QGuiApplication::primaryScreen()->virtualGeometry());
        DesktopWindows::activate(m_window);
        QObject::connect(qGuiApp, &QGuiApplication::focusWindowChanged, &m_window,
            [&menu](const QWindow* window) {
                if (!window)
                    menu.close();
            });
    }

private:
    QWidget m_window { nullptr, Qt::Tool | Qt::FramelessWindowHint };
};

/// A menu on the screen. QMenu closes when Alt is pressed and obeys no shortcuts, so the keys are
/// taken before it sees them.
class OpenMenu : public QObject {
public:
    explicit OpenMenu(const Menu& menu)
    {
        fill(m_menu, menu);
        showKeys();
        showAlternates(QGuiApplication::queryKeyboardModifiers() & Qt::AltModifier);
    }

    std::optional<MenuEntry> choose(const QPoint& point)
    {
        m_point = besidePanels(scaledPoint(point));
        const KeysOfMenu keys(m_menu);
        qApp->installEventFilter(this);
        const auto* chosen = m_menu.exec(m_point);
        qApp->removeEventFilter(this);
        const auto* entry = m_byKey;
        for (const auto& [action, represented] : m_entries) {
            if (action == chosen)
                entry = represented;
        }
        return entry ? std::optional(*entry) : std::nullopt;
    }

    bool eventFilter(QObject* target, QEvent* event) override
    {
        const auto type = event->type();
        const bool isOfMouse = type == QEvent::MouseMove || type == QEvent::MouseButtonPress
            || type == QEvent::MouseButtonRelease;
        if (auto* menu = isOfMouse ? qobject_cast<QMenu*>(target) : nullptr)
            return m_arrows.takes(*menu, *static_cast<QMouseEvent*>(event));
        if (auto* menu = type == QEvent::Wheel ? qobject_cast<QMenu*>(target) : nullptr) {
            const auto& wheel = *static_cast<QWheelEvent*>(event);
            if (wheel.spontaneous())
                MainQueue::post(
                    menu, [menu, point = wheel.position()] { markEntryAt(*menu, point); });
            return takesSideways(*menu, wheel);
        }
        if (type != QEvent::KeyPress && type != QEvent::KeyRelease
            && type != QEvent::ShortcutOverride)
            return false;
        const auto* key = static_cast<QKeyEvent*>(event);
        if (key->key() == Qt::Key_Alt) {
            if (type != QEvent::ShortcutOverride)
                showAlternates(type == QEvent::KeyPress);
            event->accept();
            return true;
        }
        const auto* entry = type == QEvent::KeyRelease
            ? nullptr
            : entryFor(pressedKey(*key), heldModifiers(*key));
        if (auto* menu = qobject_cast<QMenu*>(target); menu && !entry && type == QEvent::KeyPress
            && key->key() == Qt::Key_Up && !menu->activeAction())
            showEnd(*menu);
        if (!entry)
            return false;
        event->accept();
        if (type == QEvent::KeyPress) {
            m_byKey = entry;
            m_menu.close();
        }
        return true;
    }

private:
    void fill(QMenu& view, const Menu& menu)
    {
        QAction* previous = nullptr;
        for (const auto& entry : menu.entries) {
            auto* action = add(view, entry);
            action->setVisible(!entry.isHidden);
            if (entry.isAlternate && previous)
                m_alternates.emplaceBack(previous, action);
            previous = action;
        }
    }

    QAction* add(QMenu& view, const MenuEntry& entry)
    {
        if (entry.kind == MenuEntry::Kind::Separator)
            return view.addSeparator();
        const auto font = entry.isHeader ? Appearance::font(headerSize) : view.font();
        const auto title = titleText(entry.title, font);
        QAction* action;
        if (entry.submenu) {
            auto* submenu = view.addMenu(title);
            fill(*submenu, *entry.submenu);
            action = submenu->menuAction();
        } else {
            action = view.addAction(title);
            m_entries.emplace_back(action, &entry);
        }
        // An empty one would open as a dot, and the arrow keys get lost in it.
        action->setEnabled(entry.enabled && !(action->menu() && action->menu()->isEmpty()));
        if (entry.isChecked) {
            action->setCheckable(true);
            action->setChecked(true);
        }
        if (entry.isHeader) {
            action->setFont(font);
            action->setProperty(menuHeadingProperty, true);
        }
        if (entry.image) {
            action->setIcon(rowIcon(*entry.image));
            action->setIconVisibleInMenu(true);
        }
        return action;
    }

    /// Of several entries with the same keys only one obeys them.
    void showKeys()
    {
        for (const auto& [action, entry] : m_entries) {
            const auto* obeying = entryFor(KeyboardShortcut::keyCodeOf(entry->keyEquivalent),
                entry->modifiers & KeyCodes::allModifiers);
            if (const auto keys = shortcut(*entry); keys && (!obeying || obeying == entry)) {
                action->setShortcut(*keys);
                action->setShortcutVisibleInContextMenu(true);
            }
        }
    }

    /// While Alt is held the toolkit turns the wheel sideways, and QMenu takes that for down.
    static bool takesSideways(QMenu& menu, const QWheelEvent& wheel)
    {
        const auto turn = wheel.angleDelta();
        if (turn.y() == 0 && turn.x() != 0 && wheel.modifiers() & Qt::AltModifier)
            scrollMenu(menu, wheel.position(), turn.x() > 0 ? 1 : -1);
        return turn.y() == 0;
    }

    /// QMenu leaves the mark on the entry that the wheel has moved away from the pointer, and a
    /// click would run another one.
    static void markEntryAt(QMenu& menu, const QPointF& point)
    {
        if (!menu.isVisible() || ArrowScrolling::direction(menu, point))
            return;
        QMouseEvent move(QEvent::MouseMove, point, menu.mapToGlobal(point), Qt::NoButton,
            Qt::NoButton, Qt::NoModifier);
        QApplication::sendEvent(&menu, &move);
    }

    /// The first arrow up chooses the last entry. QMenu doesn't scroll there, so Return would run
    /// it unseen.
    static void showEnd(QMenu& menu)
    {
        // Each step leads to the next entry, and those beyond the end do nothing.
        for (auto steps = menu.actions().size(); steps > 0; --steps)
            scrollMenu(menu, menu.rect().center(), -1);
    }

    /// The submenus that are open stay beside the menu, whose edges were there before.
    void moveSubmenus(const QRect& before) const
    {
        const auto openSubmenu = [](const QMenu& menu) {
            const auto* action = menu.activeAction();
            return action && action->menu() && action->menu()->isVisible() ? action->menu()
                                                                           : nullptr;
        };
        const auto* first = openSubmenu(m_menu);
        if (!first)
            return;
        const auto now = m_menu.geometry();
        const int way
            = first->x() < before.x() ? now.x() - before.x() : now.right() - before.right();
        const auto screen = m_menu.screen()->geometry();
        for (auto* menu = openSubmenu(m_menu); menu; menu = openSubmenu(*menu)) {
            const int last = screen.x() + screen.width() - menu->width();
            menu->move(std::max(screen.x(), std::min(menu->x() + way, last)), menu->y());
        }
    }

    void showAlternates(bool isOptionHeld)
    {
        const auto before = m_menu.geometry();
        // One that scrolls would grow beyond the screen with all of its entries.
        if (m_menu.isVisible())
            m_menu.setMaximumHeight(m_menu.height());
        for (const auto& [usual, alternate] : m_alternates) {
            auto* menu = qobject_cast<QMenu*>(usual->parent());
            auto* hidden = isOptionHeld ? usual : alternate;
            const bool isChosen = menu->activeAction() == hidden;
            const bool isPointedAt = menu->actionAt(menu->mapFromGlobal(QCursor::pos())) == hidden;
            usual->setVisible(!isOptionHeld);
            alternate->setVisible(isOptionHeld);
            // One that scrolls would bring another entry below the pointer.
            if (isChosen && (!isPointedAt || menu->rect().contains(entriesOf(*menu))))
                menu->setActiveAction(hidden == usual ? alternate : usual);
        }
        // The longer titles may have widened it beyond the edge.
        if (m_menu.isVisible()) {
            const auto screen = m_menu.screen()->geometry();
            m_menu.move(
                std::min(m_point.x(), screen.x() + screen.width() - m_menu.width()), m_menu.y());
            moveSubmenus(before);
        }
    }

    const MenuEntry* entryFor(std::optional<KeyCodes::Code> code, quint64 held) const
    {
        if (!code)
            return nullptr;
        // The keys of an alternate follow from those of its item; somebody has chosen the others.
        const MenuEntry* alternate = nullptr;
        for (const auto& [action, entry] : m_entries) {
            if (!entry->enabled || held != (entry->modifiers & KeyCodes::allModifiers)
                || KeyboardShortcut::keyCodeOf(entry->keyEquivalent) != code)
                continue;
            if (!entry->isAlternate)
                return entry;
            if (!alternate)
                alternate = entry;
        }
        return alternate;
    }

    QMenu m_menu;
    QPoint m_point;
    std::vector<std::pair<QAction*, const MenuEntry*>> m_entries;
    QList<std::pair<QAction*, QAction*>> m_alternates;
    const MenuEntry* m_byKey = nullptr;
    ArrowScrolling m_arrows;
};

class QtMenuView : public MenuView {
public:
    std::optional<MenuEntry> popUp(const Menu& menu, const QPoint& point) override
    {
        const auto end = qScopeGuard(&DesktopWindows::noteClosedMenu);
        return OpenMenu(menu).choose(point);
    }
};

}

MenuView& MenuView::real()
{
    static auto* view = new QtMenuView;
    return *view;
}
