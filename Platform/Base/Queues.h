#pragma once

// All queues at once, for sources that use several.
#include "Platform/Base/Answer.h"
#include "Platform/Base/GlobalQueue.h"
#include "Platform/Base/MainQueue.h"
#include "Platform/Base/MainSequence.h"
#include "Platform/Base/SerialQueue.h"
