#pragma once

#include "Platform/Base/Files/ContainerFolder.h"
#include "Platform/Base/Values/Value.h"

/// Small settings by domain, which other processes see at once. Safe from any thread. Failures
/// are logged: a view that stores a setting couldn't do more about them. Only `store` and `entries`
/// throw.
class UserDefaults {
public:
    explicit UserDefaults(const QString& domain, const QString& folder = containerFolder());
    /// Those of the running program.
    static UserDefaults standard();

    std::optional<Value> value(const QString& key) const;
    /// Null removes the entry. False when that has failed.
    bool setValue(const QString& key, const Value& value);
    /// The same as setValue, for callers that tell why it has failed.
    void store(const QString& key, const Value& value);
    /// The same as setValue, but a value that is there already stays: both wait in a list.
    bool addValue(const QString& key, const Value& value);
    /// Reads and removes in one step: of several takers only one gets the value.
    std::optional<Value> take(const QString& key);
    Value::Dictionary entries() const;

private:
    QString m_file;
};
