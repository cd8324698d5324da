#include "Core/LuaAPI/WindowDesignator.h"

#include <algorithm>
#include <QHash>

namespace {

struct Wanted {
    std::optional<qint64> process;
    std::optional<QString> application;
    std::optional<QString> title;

    bool fits(const ApplicationWindow& candidate) const
    {
        const auto& application = candidate.application;
        if (process) {
            if (application.process != *process)
                return false;
        } else if (application.kind != DesktopApplication::Kind::Regular
            || (this->application && !containsText(application.name, *this->application))) {
            return false;
        }
        return !title || isCalledSo(candidate) || containsText(candidate.facts.title, *title);
    }
    bool isCalledSo(const ApplicationWindow& candidate) const
    {
        return candidate.facts.title == title;
    }
};

std::optional<Wanted> read(const Value& designator)
{
    if (const auto title = designator.text(); title && !title->isEmpty())
        return Wanted { .process = {}, .application = {}, .title = title };
    const Wanted wanted { designator["pid"].wholeNumber(), designator["app"].text(),
        designator["title"].text() };
    // A table that names none of them must not close whichever window comes first.
    const bool isNamed = wanted.process || wanted.application || wanted.title;
    return isNamed ? std::optional(wanted) : std::nullopt;
}

}

bool containsText(const QString& text, const QString& part)
{
    return !part.isEmpty() && text.contains(part, Qt::CaseInsensitive);
}

QString windowId(const ApplicationWindow& window)
{
    return QString("%1.%2").arg(window.application.process).arg(window.window.id);
}

QList<ApplicationWindow> applicationWindows()
{
    using Window = DesktopWindows::Window;
    QHash<qint64, QList<Window>> windows;
    for (const auto& window : DesktopWindows::shared().allWindows()) {
        if (window.kind == Window::Kind::Ordinary)
            windows[DesktopApplications::processOf(window)].append(window);
    }
    QList<ApplicationWindow> found;
    for (const auto& application : DesktopApplications::shared().running()) {
        for (const auto& window : windows.value(application.process)) {
            if (const auto facts = WindowControl::shared().facts(window))
                found.append({ application, window, *facts });
        }
    }
    return found;
}

std::optional<ApplicationWindow> findWindow(const Value& designator)
{
    const auto wanted = read(designator);
    if (!wanted)
        return std::nullopt;
    const auto windows = applicationWindows();
    // Its title may have changed since then: that of an editor does with the first letter. When it
    // has been closed, another one of the same title must not be closed in its place.
    if (const auto id = designator[windowIdKey].text()) {
        const auto known = std::ranges::find(windows, *id, windowId);
        return known == windows.end() ? std::nullopt : std::optional(*known);
    }
    std::optional<ApplicationWindow> found;
    for (const auto& candidate : windows) {
        if (!wanted->fits(candidate))
            continue;
        // The title of another one may contain it: "data.txt" that of "a.txt".
        if (!wanted->title || wanted->isCalledSo(candidate))
            return candidate;
        if (!found)
            found = candidate;
    }
    return found;
}
