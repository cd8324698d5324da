#pragma once

#include <QByteArray>

/// Makes windows as large as those of the desktop's own programs, also when somebody has chosen a
/// larger font there. It has to be there before the application object, and can go when that has
/// been made.
class DesktopScale {
public:
    DesktopScale();
    /// The programs that this one starts find out for themselves, or from the session.
    ~DesktopScale();

    DesktopScale(const DesktopScale&) = delete;
    DesktopScale& operator=(const DesktopScale&) = delete;

private:
    const QByteArray m_factorBefore;
    const QByteArray m_densityBefore;
};
