#pragma once

#include <QProcess>

/// A child process that a test starts while other threads work. The modifier makes Qt fork: after
/// its usual way the thread sanitizer no longer sees the locks of the starting thread.
class TestProcess : public QProcess {
public:
    TestProcess() { setChildProcessModifier([] { }); }
};
