#pragma once

#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Disposable.h"

#include <cstdio>

/// Prints what a plugin writes into its log, and why functions that it calls fail.
class PluginMessages {
public:
    explicit PluginMessages(const QString& pluginId)
        : m_sink(Log::addSink([pluginId](const Log::Message& message) {
            const auto own = '[' + pluginId + "] ";
            const auto ofHost = "[LuaPluginManager] Plugin " + pluginId + ' ';
            if (message.text.startsWith(own))
                fprintf(stderr, "%s\n", qUtf8Printable(message.text.mid(own.size())));
            // Such as `onLoad`, whose failure nobody else tells.
            else if (message.text.startsWith(ofHost) && message.text.contains("() failed: "))
                fprintf(stderr, "%s\n", qUtf8Printable(message.text.mid(ofHost.size())));
        }))
    {
        Log::setLevels(Log::levels() | Log::Warning | Log::Error | Log::Debug);
    }
    ~PluginMessages() { m_sink.dispose(); }

private:
    Disposable m_sink;
};
