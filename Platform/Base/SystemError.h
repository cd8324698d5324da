#pragma once

#include "Platform/Base/AppError.h"

#include <cerrno>

/// A failed system call: the code is errno, the text the system's own, with the file that it was
/// about.
class SystemError : public AppError {
public:
    explicit SystemError(int number = errno, const QString& path = {});
};
