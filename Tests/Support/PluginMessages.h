#pragma once

#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Disposable.h"

#include <cstdio>

/// Prints what a plugin writes into its log, and why functions that it calls fail.
class PluginMessages {
public:
    explicit PluginMessages(const QString& pluginId)
        : m_sink(Log::addSink([beginning = '[' + pluginId + "] "](const Log::Message& message) {
            if (message.text.startsWith(beginning))
                fprintf(stderr, "%s\n", qUtf8Printable(message.text.mid(beginning.size())));
        }))
    {
        Log::setLevels(Log::levels() | Log::Warning | Log::Error | Log::Debug);
    }
    ~PluginMessages() { m_sink.dispose(); }

private:
    Disposable m_sink;
};
