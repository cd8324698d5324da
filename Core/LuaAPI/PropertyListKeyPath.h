#pragma once

#include "Platform/Base/Values/Value.h"

/// The way to one value in a property list: keys of dictionaries and positions in lists, which
/// count from 1.
class PropertyListKeyPath {
public:
    /// From a single key, which is never taken apart, or a list of keys and numbers.
    static std::optional<PropertyListKeyPath> parse(const Value& keyPath);

    bool isEmpty() const { return m_steps.isEmpty(); }
    std::optional<Value> find(const Value& root) const;
    /// The same tree with the value in its place; without a value the place is removed. Dictionary
    /// entries on the way are made when missing. Throws when the tree has another shape.
    Value changed(const Value& root, const std::optional<Value>& value) const;

private:
    Value changed(const Value& container, qsizetype step, const std::optional<Value>& value) const;
    Value changedList(Value::List list, qsizetype step, const std::optional<Value>& value) const;

    /// Texts and integers.
    Value::List m_steps;
};
