#pragma once

#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/LuaAPI/ThreadScheduler.h"

/// Plans the next step of a task on its plugin's queue. The values are the results of the call that
/// suspended the coroutine, or nothing for the first step.
///
/// A step that ends with a request starts the work and returns; the work's result starts the next
/// step. The plugin's other code runs meanwhile.
void planCoroutineStep(
    LuaPluginAPI& api, const std::shared_ptr<ThreadTask>& task, const Value::List& values = {});
