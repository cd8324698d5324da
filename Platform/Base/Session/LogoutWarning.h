#pragma once

#include <memory>
#include <QString>

/// As long as the answer lives, the desktop names this work to those who log out or shut down, and
/// lets them wait for its end. Where it can't, the application asks. From any thread.
std::shared_ptr<void> warnBeforeLogout(const QString& work);

/// Can it do so?
bool doesDesktopWarnBeforeLogout();
