#include "Platform/Base/SystemError.h"

#include <system_error>

SystemError::SystemError(int number, const QString& path)
    : AppError(QStringLiteral("NSPOSIXErrorDomain"), number,
        QString::fromStdString(std::generic_category().message(number))
            + (path.isEmpty() ? path : ": " + path))
{
}
