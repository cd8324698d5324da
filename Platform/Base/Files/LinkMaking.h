#pragma once

#include <functional>

/// Makes a link in an open folder, and has its date and owner set. Answers the error of the system,
/// or 0.
int makeLink(
    int folder, const char* name, const char* target, const std::function<void()>& finish = [] {});
