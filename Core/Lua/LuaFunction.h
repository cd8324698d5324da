#pragma once

#include "Core/Lua/LuaError.h"
#include "Platform/Base/Values/Value.h"

#include <functional>
#include <memory>

class LuaEngine;
class SerialQueue;

/// A function of a plugin that the application keeps, to call it back later.
///
/// Copies share it. When the last one goes, on whatever thread, it is released on the plugin's
/// queue.
class LuaFunction {
public:
    /// Only on the plugin's queue. Answers the function's first result; throws a LuaError, also
    /// when the plugin has been unloaded.
    Value call(const Value::List& arguments = {}) const;

    /// From any thread: calls it when the plugin's queue is free, or not at all when the plugin
    /// has been unloaded by then. An error is dropped unless someone wants it.
    void post(Value::List arguments = {}, std::function<void(const LuaError&)> onError = {}) const;

private:
    friend class LuaEngine;
    struct Reference {
        Reference(
            std::weak_ptr<LuaEngine> engine, std::shared_ptr<SerialQueue> queue, qint64 number);
        ~Reference();
        Reference(const Reference&) = delete;
        Reference& operator=(const Reference&) = delete;

        const std::weak_ptr<LuaEngine> engine;
        const std::shared_ptr<SerialQueue> queue;
        const qint64 number;
    };
    explicit LuaFunction(std::shared_ptr<const Reference> reference);

    std::shared_ptr<const Reference> m_reference;
};
