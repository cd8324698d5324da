#pragma once

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>

/// A value that one thread waits for and another gives. Copies share it, so it outlives a waiter
/// that has left. The first value given counts.
template <class T> class Answer {
public:
    /// False when a value had been given before.
    bool give(T value) const
    {
        // The waiter may go on and take this object with it before it is told.
        const auto cell = m_cell;
        {
            std::scoped_lock lock(cell->mutex);
            if (cell->value)
                return false;
            cell->value = std::move(value);
        }
        cell->given.notify_all();
        return true;
    }

    std::optional<T> wait(std::chrono::milliseconds limit) const
    {
        std::unique_lock lock(m_cell->mutex);
        m_cell->given.wait_for(lock, limit, [this] { return m_cell->value.has_value(); });
        return m_cell->value;
    }

    T wait() const
    {
        std::unique_lock lock(m_cell->mutex);
        m_cell->given.wait(lock, [this] { return m_cell->value.has_value(); });
        return *m_cell->value;
    }

private:
    struct Cell {
        std::mutex mutex;
        std::condition_variable given;
        std::optional<T> value;
    };
    std::shared_ptr<Cell> m_cell = std::make_shared<Cell>();
};
