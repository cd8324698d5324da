/*
 * Acts as the person at the desktop: finds controls by their captions through the accessibility
 * bus and works them with xdotool or with a press sent to the element. A search starts at the
 * registry's root, picks the application by its title and goes down through what is showing. Since
 * programs open and close things at their own pace, the public methods repeat such searches until
 * a time limit. A program that vanishes during a search counts as nothing found.
 */
#include "Tests/Support/DesktopUser.h"

#include "Platform/Base/AppError.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/WindowElements.h"
#include "Tests/Support/Processes.h"

#include <algorithm>
#include <cstdio>
#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QProcess>
#include <QRect>

namespace {

using Element = WindowElements::Element;

QRect placeOnScreen(const Element& element)
{
    auto question = QDBusMessage::createMethodCall(
        element.service, element.path, "org.a11y.atspi.Component", "GetExtents");
    constexpr quint32 onScreen = 0;
    question << onScreen;
    // WindowElements has opened it.
    const auto answer = QDBusConnection("tevolta-accessibility").call(question);
    const auto extents = answer.arguments().value(0);
    // A failed call has no such argument. The empty rectangle then means that the element has no
    // place on the screen.
    if (!extents.canConvert<QDBusArgument>())
        return {};
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;
    const auto place = extents.value<QDBusArgument>();
    place.beginStructure();
    place >> x >> y >> width >> height;
    place.endStructure();
    return { x, y, width, height };
}

/// What is looked for in a program.
struct Sought {
    QString program;
    QString name;
    /// Any other kind than entries of menus, too.
    bool isAnything = true;

    /// GTK 4 says of nothing in a window that it is showing, nor where.
    bool isShowing(const WindowElements::Facts& facts) const
    {
        // The number of the bit in the accessibility state; the shift is done before the "&".
        constexpr int showing = 25;
        return program == "org.gnome.Nautilus" || (facts.state >> showing & 1);
    }
    bool is(const WindowElements::Facts& facts) const
    {
        // The place comes last because it costs a call over the bus, which is spared when the
        // title or role doesn't fit.
        return facts.title == name && (isAnything || facts.role == "AXMenuItem")
            && (program == "org.gnome.Nautilus" || !placeOnScreen(facts.element).isEmpty());
    }
};

/// The newest windows and menus come last, and controls behind their captions.
std::optional<Element> find(WindowElements& elements, const Element& parent, const Sought& sought)
{
    const auto children = elements.children({ .element = parent });
    // Goes through the children from the last to the first and looks inside each before the child
    // itself is compared. If a group and a button in it have the same caption, the button is
    // found. A child that isn't showing is skipped with all it contains.
    for (auto child = children.rbegin(); child != children.rend(); ++child) {
        if (!sought.isShowing(*child))
            continue;
        if (const auto found = find(elements, child->element, sought))
            return found;
        if (sought.is(*child))
            return child->element;
    }
    return std::nullopt;
}

std::optional<Element> find(const Sought& sought)
{
    const Element desktop { "org.a11y.atspi.Registry", "/org/a11y/atspi/accessible/root" };
    const auto elements = WindowElements::open();
    try {
        for (const auto& application : elements->children({ .element = desktop })) {
            if (application.title != sought.program)
                continue;
            if (const auto found = find(*elements, application.element, sought))
                return found;
        }
    } catch (const AppError&) {
        // It has gone while it was read.
    }
    return std::nullopt;
}

/// Its place as soon as that stays the same: a new window may move once more.
QRect settledPlace(const Element& element)
{
    // Places A, B, B take two waits of 100 ms and give B. An element without a place returns at
    // once, as the empty rectangle equals the initial one. There is no limit for one that keeps
    // moving.
    auto place = placeOnScreen(element);
    for (QRect before; place != before;) {
        before = place;
        QTest::qWait(100);
        place = placeOnScreen(element);
    }
    return place;
}

}

// The list mustn't be empty, as its first entry decides whether a failed search is repeated. Other
// errors go to the test's own error output, and the result is returned without surrounding blanks.
QString DesktopUser::xdotool(const QStringList& arguments)
{
    QProcess process;
    process.start("xdotool", arguments);
    process.waitForFinished(patience);
    const auto errors = process.readAllStandardError();
    // A search finds nothing when some other window closes meanwhile.
    if (arguments.first() == "search" && errors.contains("BadWindow"))
        return xdotool(arguments);
    std::fputs(errors.constData(), stderr);
    return QString::fromUtf8(process.readAllStandardOutput()).trimmed();
}

void DesktopUser::press(const QStringList& keys)
{
    xdotool(QStringList { "key", "--delay", "100" } + keys);
}

void DesktopUser::type(const QString& text) { xdotool({ "type", text }); }

bool DesktopUser::activateWindow(const QString& title)
{
    // The search fails when another window closes meanwhile.
    const QStringList search { "20", "xdotool", "search", "--onlyvisible", "--name", title };
    return QTest::qWaitFor(
        [&] {
            return run("timeout", search + QStringList { "windowactivate", "--sync" });
        },
        patience);
}

bool DesktopUser::click(const QString& program, const QString& name, Button button)
{
    std::optional<Element> element;
    if (!QTest::qWaitFor(
            [&] {
                return (element = find({ program, name })).has_value();
            },
            patience)) {
        qWarning() << program << "doesn't show" << name;
        return false;
    }
    const auto point = settledPlace(*element).center();
    return run("xdotool",
        { "mousemove", QString::number(point.x()), QString::number(point.y()), "click",
            QString::number(int(button)) });
}

bool DesktopUser::sees(const QString& program, const QString& name, int time)
{
    return QTest::qWaitFor([&] { return find({ program, name }).has_value(); }, time);
}

bool DesktopUser::choose(const QString& program, const QString& entry, int time)
{
    std::optional<Element> element;
    // Restricted to entries of menus, so a button with the same caption isn't pressed.
    const Sought sought { program, entry, false };
    if (!QTest::qWaitFor([&] { return (element = find(sought)).has_value(); }, time))
        return false;
    try {
        // Needs no pointer, so the entry may still move. It can also vanish between search and
        // press, which gives false.
        WindowElements::open()->press(*element);
    } catch (const AppError&) {
        return false;
    }
    return true;
}

// Gives 0 if no window is of the desktop's kind.
qint64 DesktopUser::desktopProcess()
{
    const auto windows = DesktopWindows::real().allWindows();
    const auto window = std::ranges::find(
        windows, DesktopWindows::Window::Kind::Desktop, &DesktopWindows::Window::kind);
    return window == windows.end() ? 0 : window->process;
}

bool DesktopUser::hideTrashOfXfce()
{
    // The type is needed with "--create", which makes the property where it hasn't been set
    // before.
    return run("xfconf-query",
        { "--channel", "xfce4-desktop", "--property", "/desktop-icons/file-icons/show-trash",
            "--create", "--type", "bool", "--set", "false" });
}
