#pragma once

#include <limits>
#include <mutex>
#include <optional>
#include <QCache>

/// Keeps what was read until it changes. What changes during the reading isn't kept. From any
/// thread; others aren't held up while one reads.
template <class Key, class Value> class ReadCache {
public:
    /// Beyond the limit the value that was used longest ago goes.
    explicit ReadCache(int limit = std::numeric_limits<int>::max())
        : m_values(limit)
    {
    }

    /// The known value, else what `read` answers. Nothing is kept when it answers nothing or
    /// throws.
    template <class Read> std::optional<Value> value(const Key& key, const Read& read)
    {
        std::unique_lock lock(m_mutex);
        if (const auto* known = m_values.object(key))
            return *known;
        const auto changes = m_changes;
        lock.unlock();
        const std::optional<Value> value = read();
        lock.lock();
        if (value && changes == m_changes)
            m_values.insert(key, new Value(*value));
        return value;
    }

    bool contains(const Key& key) const
    {
        std::scoped_lock lock(m_mutex);
        return m_values.contains(key);
    }

    qsizetype size() const
    {
        std::scoped_lock lock(m_mutex);
        return m_values.size();
    }

    // After a change:

    void setValue(const Key& key, const Value& value)
    {
        change([&] { m_values.insert(key, new Value(value)); });
    }
    void remove(const Key& key)
    {
        change([&] { m_values.remove(key); });
    }
    template <class Predicate> void removeIf(const Predicate& isAffected)
    {
        change([&] {
            for (const auto& key : m_values.keys()) {
                if (isAffected(key))
                    m_values.remove(key);
            }
        });
    }
    void clear()
    {
        change([&] { m_values.clear(); });
    }

private:
    template <class Change> void change(const Change& change)
    {
        std::scoped_lock lock(m_mutex);
        ++m_changes;
        change();
    }

    mutable std::mutex m_mutex;
    QCache<Key, Value> m_values;
    quint64 m_changes = 0;
};
