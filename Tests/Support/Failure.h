#pragma once

#include "Platform/Base/Queues/Outcome.h"

/// The text of the failure that this work ends with, empty without one.
template <class Work> QString failureOf(Work work) { return Outcome<void>::of(work).errorText(); }
