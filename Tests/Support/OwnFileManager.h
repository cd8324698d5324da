#pragma once

#include "Platform/Base/Files/Files.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/Processes.h"

#include <QProcess>

/// The file manager of a test, with a home folder of its own. Its windows have English titles, also
/// those of one that the test starts again.
class OwnFileManager : public QProcess {
public:
    explicit OwnFileManager(const QString& home)
    {
        qputenv("LANGUAGE", "en");
        setProcessChannelMode(ForwardedChannels);
        // Some make a folder for the desktop there.
        Files::makeFolder(home);
        auto environment = QProcessEnvironment::systemEnvironment();
        environment.insert("HOME", home);
        setProcessEnvironment(environment);
    }

    /// True when it has ended, or never ran.
    bool quit()
    {
        if (state() == NotRunning)
            return true;
        run(program(), { "-q" });
        return waitForFinished(patience);
    }
};
