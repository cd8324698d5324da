#pragma once

#include "Platform/Base/Service.h"

#include <chrono>
#include <functional>
#include <optional>
#include <QList>
#include <QString>

/// Reads texts aloud. From any thread but the main one: all of it may take a while.
class Speech : public Service<Speech> {
public:
    struct Voice {
        QString id;
        QString name;
        /// Such as "en-GB".
        QString language;
    };
    struct Options {
        /// The id of a voice; another one counts as none, and the text is read in the language of
        /// the interface.
        std::optional<QString> voice {};
        /// Words per minute.
        std::optional<double> rate {};
        /// 0 to 1.
        std::optional<double> volume {};
    };

    virtual QList<Voice> voices() = 0;
    /// Returns when the text has been read or stopped, or the time is over, though then the voice
    /// goes on. Stops early when the caller is to end. False when nobody reads it.
    virtual bool speak(const QString& text, const Options& options,
        std::chrono::milliseconds timeLimit, const std::function<bool()>& shallEnd)
        = 0;
    /// Ends all that this program is reading.
    virtual void stop() = 0;

    static Speech& real();
};
