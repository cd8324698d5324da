#pragma once

#include "Platform/Base/AppError.h"

#include <cerrno>

/// A failed system call: the code is errno, the text the system's own.
class SystemError : public AppError {
public:
    explicit SystemError(int number = errno);
};
