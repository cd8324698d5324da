// Prints how long plugins need for all elements of an editor's window, beside the same walk with
// one question at a time.

#include "Core/LuaAPI/WindowDesignator.h"
#include "Platform/Desktop/Windows/WindowElements.h"
#include "Tests/Support/PermissionAnswers.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/TestContainer.h"

#include <cstdio>
#include <QApplication>
#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QElapsedTimer>

namespace {

using Element = WindowElements::Element;

/// Asks what `tree` asks, but waits for each answer.
class PatientWalk {
public:
    // Counts the element itself and, by recursion, everything below it. Each element costs five
    // calls, one after the other. The answers to the first four are dropped, as only the time they
    // take matters. Nothing limits the depth, so the walk ends where elements have no children.
    int count(const Element& element) const
    {
        const auto interface = QStringLiteral("org.a11y.atspi.Accessible");
        const auto properties = QStringLiteral("org.freedesktop.DBus.Properties");
        ask(element, interface, "GetRole");
        ask(element, properties, "Get", { interface, "Name" });
        ask(element, properties, "Get", { interface, "AccessibleId" });
        ask(element, interface, "GetState");
        // The answer is an array of pairs of service and object path. Both are kept, since a child
        // is addressed by its own service. The array is read to its end before the first child is
        // asked.
        const auto children = ask(element, interface, "GetChildren").value<QDBusArgument>();
        QList<Element> below;
        children.beginArray();
        while (!children.atEnd()) {
            QString service;
            QDBusObjectPath path;
            children.beginStructure();
            children >> service >> path;
            children.endStructure();
            below.append({ service, path.path() });
        }
        children.endArray();
        int sum = 1;
        for (const auto& child : below)
            sum += count(child);
        return sum;
    }

private:
    // call() blocks until the answer is there, which is what makes this walk the slow one. Only
    // the first value of an answer is returned.
    QVariant ask(const Element& element, const QString& interface, const QString& method,
        const QVariantList& arguments = {}) const
    {
        auto question
            = QDBusMessage::createMethodCall(element.service, element.path, interface, method);
        question.setArguments(arguments);
        return m_bus.call(question).arguments().value(0);
    }

    /// WindowElements has opened it.
    const QDBusConnection m_bus { "tevolta-accessibility" };
};

// `work` returns how many elements it saw. The number is printed beside the time, so one can see
// whether both walks covered the same window.
template <class Work> void measure(const char* title, Work work)
{
    QElapsedTimer timer;
    timer.start();
    const int count = work();
    printf("%-26s %4d elements %5lld ms\n", title, count, timer.elapsed());
}

}

int main(int argumentCount, char** arguments)
{
    const QApplication application(argumentCount, arguments);
    const TestContainer container;
    const PermissionAnswers answers(true);
    PluginSandbox sandbox;
    // `editor` and `count` are globals, because later scripts use them. The empty loop asks again
    // and again until the editor's text area can be found, so the measurements don't meet a
    // half-built window.
    sandbox.run(R"lua(
        editor = "org.xfce.mousepad"
        assert(app.application.launch(editor))
        while #app.window.element.find("Mousepad", { role = "AXTextArea" }) == 0 do end
        function count(element)
            local sum = 1
            for _, child in ipairs(element.children) do sum = sum + count(child) end
            return sum
        end
    )lua");

    // Counting happens in Lua, so the time includes going through the finished tree as well as
    // fetching it. The tree stops at 90 levels, while PatientWalk has no such limit.
    measure("app.window.element.tree", [&] {
        const auto count = "return count(app.window.element.tree('Mousepad', { maxDepth = 90 }))";
        return int(*sandbox.run(count).integer());
    });
    const auto window = findWindow("Mousepad");
    const auto top = WindowElements::open()->ofWindow(window->window, window->facts);
    // A QDBusConnection made from a name alone looks up an existing connection, so PatientWalk is
    // created only here, after WindowElements::open().
    measure("one question at a time", [&] { return PatientWalk().count(top.element); });
    sandbox.run("app.application.forceQuit(editor)");
}
