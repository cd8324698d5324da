#pragma once

#include "Core/Data/MenuContext.h"
#include "Core/Data/MenuItem.h"
#include "Platform/Base/Queues/Outcome.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/ScriptedDesktopServices.h"
#include "Tests/Support/ScriptedProgressPanels.h"
#include "Tests/Support/TestContainer.h"

#include <QTemporaryDir>

/// Runs menu items as the menus do, on real files in a folder of its own. The test is the person
/// and the desktop.
class ActionRunner {
public:
    ActionRunner();
    /// Waits for all runs: their ends would reach whatever lies in this object's place.
    ~ActionRunner();

    /// Runs the item and waits for its outcome.
    Outcome<void> run(const MenuItem& item, const QStringList& selection = {});
    /// The same without waiting; `outcome` is there when the run has ended.
    void start(const MenuItem& item, const QStringList& selection = {});
    bool waitForOutcome();

    /// A file with this text; folders on the way are made.
    QString file(const QString& name, const QByteArray& contents = "text");
    QString folder(const QString& name);
    QString path(const QString& name) const { return m_folder.filePath(name); }
    /// Names in a folder, sorted, separated by blanks.
    QString names(const QString& folder = {}) const;
    /// What this object's runs have written into the action log, without the times.
    QStringList actionLog() const;

    /// One for the whole program, as the loggers and the database behind the actions are.
    TestContainer& container;
    ScriptedAlerts alerts;
    RecordingWorkspace workspace;
    RecordingNotifications notifications;
    RecordingSounds sounds;
    ScriptedProgressPanels panels;
    std::optional<Outcome<void>> outcome;
    /// The window of the click shows the folder.
    bool isFolderShown = false;

private:
    QStringList actionLogLines() const;

    QTemporaryDir m_folder;
    qsizetype m_earlierLines;
    int m_runs = 0;
};
