#include "Tests/Support/ScriptedAlerts.h"

#include <QFileInfo>

// Part of each test program.

// An alert in a test that expects none would wait for a person.
static const ScriptedAlerts unexpectedAlerts;

/// Tests expect the texts of one language, and those that make no container of their own still
/// leave the user's alone.
[[maybe_unused]] static const bool isPrepared = [] {
    qputenv("LANGUAGE", "zh_CN");
    qputenv("LANG", "C.UTF-8");
    // What a test starts shares its container.
    if (!qEnvironmentVariableIsSet("TEVOLTA_CONTAINER")) {
        const QFileInfo program(QFile::symLinkTarget("/proc/self/exe"));
        qputenv("TEVOLTA_CONTAINER",
            QFile::encodeName(program.path() + "/containers/" + program.fileName()));
    }
    return true;
}();
