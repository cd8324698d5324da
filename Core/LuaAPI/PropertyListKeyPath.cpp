/*
 * Steps lead through nested containers: a text picks an entry of a dictionary, an integer a
 * position in a list. Finding walks down in a loop and gives up at the first step that doesn't
 * fit. Changing goes down by recursion between the dictionary and the list method, and each level
 * returns a changed copy for the level above to put in its place, so the given root stays as it
 * was. An empty path finds the root itself, but a change needs at least one step, so callers have
 * to rule that out with isEmpty() before.
 */
#include "Core/LuaAPI/PropertyListKeyPath.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Values/TruncatedNumber.h"

#include <limits>

namespace {

// As deep as a property list may be.
constexpr qsizetype mostSteps = 512;

[[noreturn]] void fail(const char* reason)
{
    throw AppError("PropertyList", 1, QString::fromLatin1(reason));
}

}

std::optional<PropertyListKeyPath> PropertyListKeyPath::parse(const Value& keyPath)
{
    PropertyListKeyPath path;
    if (keyPath.text()) {
        path.m_steps = { keyPath };
        return path;
    }
    const auto steps = keyPath.list();
    if (!steps)
        return std::nullopt;
    // A number like 1e300 becomes the greatest qint64 and -1e300 becomes 0, and both lie outside
    // the positions from 1 to the size.
    for (const auto& step : *steps) {
        // What fits no integer lies out of bounds either way.
        const auto outside = step.number() > 0 ? std::numeric_limits<qint64>::max() : 0;
        if (step.text())
            path.m_steps.append(step);
        else if (step.number())
            path.m_steps.append(truncatedNumber(step).value_or(outside));
        else
            return std::nullopt;
    }
    return path;
}

std::optional<Value> PropertyListKeyPath::find(const Value& root) const
{
    auto value = root;
    for (const auto& step : m_steps) {
        if (const auto position = step.integer()) {
            const auto list = value.list();
            if (!list || *position < 1 || *position > list->size())
                return std::nullopt;
            value = list->at(*position - 1);
        } else {
            const auto* entry = value.find(step);
            if (!entry)
                return std::nullopt;
            // The entry may lie inside the very value that is being replaced, so it is copied
            // before the assignment.
            value = Value(*entry);
        }
    }
    return value;
}

Value PropertyListKeyPath::changed(const Value& root, const std::optional<Value>& value) const
{
    // Checked before the descent, because each step is one more nested call and one more level in
    // the tree.
    if (m_steps.size() > mostSteps)
        fail("Failed to serialize plist: nested too deeply");
    return changed(root, 0, value);
}

Value PropertyListKeyPath::changed(
    const Value& container, qsizetype step, const std::optional<Value>& value) const
{
    // Containers that are missing on the way fit the step that goes into them.
    const bool isNew = container.isNull();
    // The kind of the step decides which container is expected or made. With the steps "a" and 1
    // and the value "x", an empty dictionary gets a null for "a", takes it for a new list and ends
    // as { a = { "x" } }.
    if (m_steps[step].integer()) {
        const auto list = isNew ? Value::List() : container.list();
        if (!list)
            fail("keyPath conflict: expected an array at this level");
        return changedList(*list, step, value);
    }
    auto dictionary = isNew ? Value::Dictionary() : container.dictionary();
    if (!dictionary)
        fail("keyPath conflict: expected a dictionary at this level");
    const auto& key = m_steps[step];
    if (step + 1 < m_steps.size())
        dictionary->insert(key, changed(dictionary->value(key), step + 1, value));
    else if (value)
        dictionary->insert(key, *value);
    else
        dictionary->remove(key);
    return *dictionary;
}

Value PropertyListKeyPath::changedList(
    Value::List list, qsizetype step, const std::optional<Value>& value) const
{
    const auto index = *m_steps[step].integer() - 1;
    const bool isLast = step + 1 == m_steps.size();
    if (index < 0)
        fail("array index must be >= 1");
    if (index >= list.size()) {
        // A removal never adds anything.
        if (!value && (isLast || index == list.size()))
            return list;
        // With two items, position 3 has index 2 and is appended, while position 4 has index 3 and
        // would leave a gap.
        if (index > list.size())
            fail("array index out of bounds (plist arrays cannot have gaps)");
        // A value is certain here, since a removal at this index has returned above.
        list.append(isLast ? *value : changed(Value(), step + 1, value));
    } else if (!isLast) {
        list[index] = changed(list[index], step + 1, value);
    } else if (value) {
        list[index] = *value;
    } else {
        // The items behind it move up, so their positions shrink by one.
        list.removeAt(index);
    }
    return list;
}
