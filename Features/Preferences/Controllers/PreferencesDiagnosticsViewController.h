#pragma once

#include "Features/Preferences/Controllers/PreferencesPane.h"
#include "Platform/Base/Queues/Outcome.h"

class ChoiceBox;

/// The root helper and the logs, for when something is wrong.
class PreferencesDiagnosticsViewController : public PreferencesPane {
    Q_OBJECT
protected:
    void setupUI() override;
    void loadSettings() override;
    void viewWillAppear() override;

private:
    void updateRootPermissionStatus();
    void reinstallHelper();
    void finishReinstallation(const Outcome<void>& outcome);
    void logLevelChosen(int index);
    void chooseArchive();
    void exportLogs(const QString& archive);
    void finishExport(const QString& archive, const Outcome<void>& outcome);

    Label* m_helperStatus = nullptr;
    QPushButton* m_reinstall = nullptr;
    ChoiceBox* m_logLevel = nullptr;
    QPushButton* m_exportLogs = nullptr;
};
