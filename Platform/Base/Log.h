#pragma once

#include "Platform/Base/AppError.h"

#include <atomic>
#include <chrono>
#include <concepts>
#include <functional>
#include <QDateTime>
#include <QString>
#include <QStringList>
#include <vector>

/// The process's diagnostic messages. Each call joins its arguments; nothing is formatted for a
/// level that is off. Messages are English and begin with the component in brackets.
class Log {
public:
    enum Level { Error = 1, Warning = 2, Info = 4, Debug = 8, Verbose = 16 };

    struct Message {
        int level;
        QDateTime time;
        QString text;
    };
    /// Takes messages on the calling thread, for a file or a test.
    using Sink = std::function<void(const Message&)>;

    template <class... Parts> static void error(const Parts&... parts) { write(Error, parts...); }
    template <class... Parts> static void warning(const Parts&... parts)
    {
        write(Warning, parts...);
    }
    template <class... Parts> static void info(const Parts&... parts) { write(Info, parts...); }
    template <class... Parts> static void debug(const Parts&... parts) { write(Debug, parts...); }
    template <class... Parts> static void verbose(const Parts&... parts)
    {
        write(Verbose, parts...);
    }

    /// The levels that are written, as a mask.
    static void setLevels(int mask) { s_levels = mask; }
    static int levels() { return s_levels; }

    /// The answer removes the sink again.
    static class Disposable addSink(Sink sink);

    // How an argument reads in a message.
    static QString part(const QString& text) { return text; }
    static QString part(const char* text) { return QString::fromUtf8(text); }
    static QString part(QStringView text) { return text.toString(); }
    static QString part(const QStringList& texts) { return texts.join(QStringLiteral(", ")); }
    static QString part(const std::exception& error) { return errorText(error); }
    static QString part(const std::exception_ptr& error) { return errorText(error); }
    template <std::same_as<bool> Boolean> static QString part(Boolean boolean)
    {
        return boolean ? QStringLiteral("1") : QStringLiteral("0");
    }
    template <class Number>
    requires(std::integral<Number> && !std::same_as<Number, bool>)
        || std::floating_point<Number> static QString part(Number number)
    {
        return QString::number(number);
    }

private:
    template <class... Parts> static void write(Level level, const Parts&... parts)
    {
        if (!(s_levels & level))
            return;
        QString text;
        (text.append(part(parts)), ...);
        deliver(level, text);
    }
    static void deliver(Level level, const QString& text);

    // Errors, warnings and information until the preferences are read.
    inline static std::atomic<int> s_levels = Error | Warning | Info;
};
