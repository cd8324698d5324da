/*
 * Keeps a plugin's function callable without keeping its engine alive: copies share one reference,
 * which holds the engine weakly but its queue strongly, so that calls and the release can still be
 * posted.
 */
#include "Core/Lua/LuaFunction.h"

#include "Core/Lua/LuaEngine.h"

LuaFunction::Reference::Reference(
    std::weak_ptr<LuaEngine> engine, std::shared_ptr<SerialQueue> queue, qint64 number)
    : engine(std::move(engine))
    , queue(std::move(queue))
    , number(number)
{
}

LuaFunction::Reference::~Reference()
{
    // Copies both members, since this object is gone by the time a posted release runs.
    const auto release = [engine = engine, number = number] {
        if (const auto alive = engine.lock())
            alive->releaseFunction(number);
    };
    if (queue->isCurrent())
        release();
    else
        queue->post(release);
}

LuaFunction::LuaFunction(std::shared_ptr<const Reference> reference)
    : m_reference(std::move(reference))
{
}

Value LuaFunction::call(const Value::List& arguments) const
{
    // Holds the engine until the call returns, even if its other owners let go meanwhile.
    const auto engine = m_reference->engine.lock();
    if (!engine)
        throw LuaError::executionFailed("Invalid engine");
    return engine->callFunction(m_reference->number, arguments);
}

void LuaFunction::post(Value::List arguments, std::function<void(const LuaError&)> onError) const
{
    m_reference->queue->post(
        [function = *this, arguments = std::move(arguments), onError = std::move(onError)] {
            // Otherwise call() would throw, and `onError` would hear of an engine that is gone.
            if (function.m_reference->engine.expired())
                return;
            try {
                function.call(arguments);
            } catch (const LuaError& error) {
                if (onError)
                    onError(error);
            }
        });
}
