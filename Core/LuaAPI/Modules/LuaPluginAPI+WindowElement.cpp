#include "Core/LuaAPI/HandleRegistry.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/WindowDesignator.h"
#include "Platform/Desktop/Windows/WindowElements.h"

namespace {

using Element = WindowElements::Element;
using Facts = WindowElements::Facts;

const auto idKey = QStringLiteral("__ax_element_id");

/// What plugins have been told of. Lives until the plugin is unloaded.
HandleRegistry<Element>& elements()
{
    static auto* registry = new HandleRegistry<Element>({
        .type = "AXElement",
        .idKey = idKey,
        .logTag = "[LuaPluginAPI+WindowElement]",
        .started = {},
        .stopped = {},
        .cleanedUp = {},
        .plural = "elements",
    });
    return *registry;
}

LuaResult invalid(const QString& message)
{
    return LuaResult::failure(message, LuaErrorCode::InvalidArgument);
}

Value node(const LuaPluginAPI& api, const Facts& facts)
{
    // The same each time it is told: a plugin that looks every second would fill the memory.
    const auto id = facts.element.service + facts.element.path;
    auto table = elements().add(
        { api.number(), id, api.queue() }, std::make_shared<Element>(facts.element));
    table.insert("role", facts.role);
    table.insert("title", facts.title);
    table.insert("identifier", facts.identifier);
    return table;
}

qint64 atLeastOne(std::optional<qint64> given, qint64 usual)
{
    return std::max<qint64>(1, given.value_or(usual));
}

/// The element that a node stands for.
std::shared_ptr<Element> elementIn(const LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto id = arguments.options(0).text(idKey);
    return id ? elements().find(api.number(), *id) : nullptr;
}

/// A large window takes long; a plugin that was disabled doesn't need it any more.
bool mayGoOn(LuaPluginAPI& api) { return !api.engine().stopsWork(); }

/// Tells a window's elements as one table with all that is below them.
class Tree {
public:
    Tree(LuaPluginAPI& api, WindowElements& source, const LuaOptions& options)
        : m_api(api)
        , m_source(source)
        // Each level takes two of a Lua value, which ends at 200.
        , m_depth(std::min<qint64>(90, atLeastOne(options.integer("maxDepth"), 10)))
        , m_width(atLeastOne(options.integer("maxChildren"), 200))
    {
    }

    Value table(const Facts& facts, const Value& value, int depth = 0) const
    {
        auto table = node(m_api, facts);
        if (!value.isNull())
            table.insert("value", value);
        Value::List children;
        if (depth < m_depth && mayGoOn(m_api)) {
            const auto below = m_source.shownChildren(facts, m_width);
            const auto values = m_source.values(below);
            for (qsizetype index = 0; index < below.size(); ++index)
                children.append(this->table(below[index], values[index], depth + 1));
        }
        table.insert("children", children);
        return table;
    }

private:
    LuaPluginAPI& m_api;
    WindowElements& m_source;
    const qint64 m_depth;
    const qint64 m_width;
};

LuaResult tree(LuaPluginAPI& api, const LuaArguments& arguments)
{
    if (arguments.count() == 0)
        return invalid("window argument required");
    const auto window = findWindow(arguments.value(0));
    if (!window)
        return LuaResult::failure("window not found");
    const auto source = WindowElements::open();
    const auto top = source->ofWindow(window->window, window->facts);
    return Tree(api, *source, arguments.options(1)).table(top, source->values({ top }).first());
}

/// Looks through a window from the top, each element before what is below it.
class Search {
public:
    Search(LuaPluginAPI& api, WindowElements& source, const LuaOptions& filter)
        : m_api(api)
        , m_source(source)
        , m_role(filter.text("role"))
        , m_title(filter.text("title"))
        , m_identifier(filter.text("identifier"))
        , m_limit(atLeastOne(filter.integer("limit"), 50))
        , m_depth(std::min<qint64>(1000, atLeastOne(filter.integer("maxDepth"), 15)))
    {
    }

    Value::List below(const Facts& top)
    {
        visit(top, 0);
        return m_found;
    }

private:
    bool fits(const Facts& facts) const
    {
        return (!m_role || facts.role == *m_role)
            && (!m_title || containsText(facts.title, *m_title))
            && (!m_identifier || facts.identifier == *m_identifier);
    }

    void visit(const Facts& facts, int depth)
    {
        if (fits(facts))
            m_found.append(node(m_api, facts));
        if (m_found.size() >= m_limit || depth >= m_depth || !mayGoOn(m_api))
            return;
        for (const auto& child : m_source.shownChildren(facts)) {
            visit(child, depth + 1);
            if (m_found.size() >= m_limit)
                return;
        }
    }

    LuaPluginAPI& m_api;
    WindowElements& m_source;
    const std::optional<QString> m_role;
    const std::optional<QString> m_title;
    const std::optional<QString> m_identifier;
    const qint64 m_limit;
    const qint64 m_depth;
    Value::List m_found;
};

LuaResult find(LuaPluginAPI& api, const LuaArguments& arguments)
{
    if (arguments.count() == 0)
        return invalid("window argument required");
    if (!arguments.table(1))
        return invalid("filter table required");
    const auto window = findWindow(arguments.value(0));
    if (!window)
        return LuaResult::failure("window not found");
    const auto source = WindowElements::open();
    return Search(api, *source, arguments.options(1))
        .below(source->ofWindow(window->window, window->facts));
}

/// The failure's number behind these words.
template <class Work> LuaResult numbered(const QString& words, Work work)
{
    try {
        return work();
    } catch (const AppError& error) {
        return LuaResult::failure(words + QString::number(error.code()));
    }
}

LuaResult click(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto element = elementIn(api, arguments);
    if (!element)
        return invalid("element handle invalid");
    return numbered("AXPress failed: ", [&]() -> LuaResult {
        WindowElements::open()->press(*element);
        return true;
    });
}

LuaResult value(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto element = elementIn(api, arguments);
    if (!element)
        return invalid("element handle invalid");
    return numbered(
        "no value: ", [&]() -> LuaResult { return WindowElements::open()->value(*element); });
}

LuaResult setValue(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto element = elementIn(api, arguments);
    if (arguments.count() < 2 || !element)
        return invalid("Usage: element.setValue(handle, value)");
    const auto& value = arguments.value(1);
    if (!value.text() && !value.number() && !value.boolean()) {
        const auto* kind = value.list() ? "Array" : value.dictionary() ? "Dictionary" : "Null";
        return invalid(QString("setValue only accepts string/number/boolean, got ") + kind);
    }
    return numbered("setValue failed: ", [&]() -> LuaResult {
        WindowElements::open()->setValue(*element, value);
        return true;
    });
}

}

const LuaAPIModule& windowElementModule()
{
    static const LuaAPIModule module {
        .path = "app.window.element",
        .permission = "window",
        .gatingPath = "app.window",
        .systemCapability = SystemCapability::Accessibility,
        .functions = {
            { .name = "tree", .since = "1.3.0", .handler = tree },
            { .name = "find", .since = "1.3.0", .handler = find },
            { .name = "click", .since = "1.3.0", .handler = click, .failureValue = false },
            { .name = "value", .since = "1.3.0", .handler = value },
            { .name = "setValue", .since = "1.3.0", .handler = setValue, .failureValue = false },
        },
        .setup = [](LuaPluginAPI& api) { elements().installCleanup(api); },
    };
    return module;
}
