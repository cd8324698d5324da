#pragma once

#include "Platform/Base/AppError.h"

#include <optional>
#include <type_traits>
#include <utility>

/// A value or a failure on its way over queues, callbacks and processes. The failure keeps its
/// exact type: `value()` throws it again as it was.
template <class T> class Outcome {
public:
    Outcome(T value)
        : m_value(std::move(value))
    {
    }
    Outcome(std::exception_ptr error)
        : m_error(std::move(error))
    {
    }

    /// What the work returns or throws.
    template <class Work> static Outcome of(Work&& work)
    {
        try {
            return Outcome(T(std::forward<Work>(work)()));
        } catch (...) {
            return Outcome(std::current_exception());
        }
    }

    /// A failure of exactly this type.
    template <class Error> static Outcome failure(Error error)
    {
        return Outcome(std::make_exception_ptr(std::move(error)));
    }

    explicit operator bool() const { return m_value.has_value(); }

    const T& value() const
    {
        if (m_error)
            std::rethrow_exception(m_error);
        return *m_value;
    }

    /// The failure, null when there is a value.
    const std::exception_ptr& error() const { return m_error; }
    QString errorText() const { return ::errorText(m_error); }

private:
    std::optional<T> m_value;
    std::exception_ptr m_error;
};

template <> class Outcome<void> {
public:
    Outcome() = default;
    Outcome(std::exception_ptr error)
        : m_error(std::move(error))
    {
    }

    template <class Work> static Outcome of(Work&& work)
    {
        try {
            std::forward<Work>(work)();
            return Outcome();
        } catch (...) {
            return Outcome(std::current_exception());
        }
    }

    template <class Error> static Outcome failure(Error error)
    {
        return Outcome(std::make_exception_ptr(std::move(error)));
    }

    explicit operator bool() const { return !m_error; }

    void value() const
    {
        if (m_error)
            std::rethrow_exception(m_error);
    }

    const std::exception_ptr& error() const { return m_error; }
    QString errorText() const { return ::errorText(m_error); }

private:
    std::exception_ptr m_error;
};

/// The failure as an `Error` when it is one, so that a caller can look at its cases.
template <class Error> std::optional<Error> errorAs(const std::exception_ptr& error)
{
    if (!error)
        return std::nullopt;
    try {
        std::rethrow_exception(error);
    } catch (const Error& known) {
        return known;
    } catch (...) {
        return std::nullopt;
    }
}
