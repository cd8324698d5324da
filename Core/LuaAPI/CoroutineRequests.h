#pragma once

#include "Core/Lua/LuaResult.h"

#include <functional>

// The web requests of coroutines. Each answers at once and calls the completion once, on any
// thread, with what the coroutine is to get. Bad addresses and lost connections are answered with
// two values, nil or false and a text.

using CoroutineCompletion = std::function<void(const LuaResult&)>;

void httpGetNonBlocking(const Value& parameters, const CoroutineCompletion& completion);
void httpPostNonBlocking(const Value& parameters, const CoroutineCompletion& completion);
void httpRequestNonBlocking(const Value& parameters, const CoroutineCompletion& completion);
void httpDownloadNonBlocking(const Value& parameters, const CoroutineCompletion& completion);
void httpUploadNonBlocking(const Value& parameters, const CoroutineCompletion& completion);
void externalIPNonBlocking(const Value& parameters, const CoroutineCompletion& completion);
