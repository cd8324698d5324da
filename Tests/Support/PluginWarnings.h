#pragma once

#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Disposable.h"

#include <cstdio>

/// Prints the warnings and errors of a plugin's log while they are written, and why functions that
/// it calls fail.
class PluginWarnings {
public:
    explicit PluginWarnings(const QString& pluginId)
        : m_sink(Log::addSink([beginning = '[' + pluginId + "] "](const Log::Message& message) {
            if (message.text.startsWith(beginning))
                fprintf(stderr, "%s\n", qUtf8Printable(message.text.mid(beginning.size())));
        }))
    {
        Log::setLevels(Log::levels() | Log::Warning | Log::Error | Log::Debug);
    }
    ~PluginWarnings() { m_sink.dispose(); }

private:
    Disposable m_sink;
};
