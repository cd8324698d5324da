#pragma once

#include "Platform/Base/AppError.h"

/// Why plugin code did not run or did not succeed.
class LuaError : public AppError {
public:
    enum Reason {
        ExecutionFailed,
        MemoryFull,
        TookTooLong,
        PermissionDenied,
        FunctionNotFound,
        InvalidReturnValue,
    };

    static LuaError executionFailed(QString message);
    static LuaError memoryFull(QString message);
    static LuaError tookTooLong(QString message);
    static LuaError permissionDenied(QString pluginId, QString permission);
    static LuaError functionNotFound(QString function);
    static LuaError invalidReturnValue();

    QString text() const override;

    Reason reason;
    /// The message, the permission or the function.
    QString detail;
    QString pluginId;

private:
    LuaError(Reason reason, QString detail, QString pluginId = {});
};
