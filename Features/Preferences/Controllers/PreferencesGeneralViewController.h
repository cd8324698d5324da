#pragma once

#include "Features/Preferences/Controllers/PreferencesPane.h"

/// What most people look for: the menu, the start at login, the icon in the panel, updates.
class PreferencesGeneralViewController : public PreferencesPane {
    Q_OBJECT
protected:
    void setupUI() override;
    void loadSettings() override;
    void viewWillAppear() override { loadSettings(); }

private:
    void finderSyncClicked(bool isOn);
    void launchAtLoginClicked(bool isOn);
    void setLaunchAtLogin(bool isOn);
    void statusBarIconClicked(bool isOn);
    void setShowStatusBarIcon(bool isOn);
    void autoUpdateClicked(bool isOn);

    QCheckBox* m_finderSync = nullptr;
    QCheckBox* m_externalDisk = nullptr;
    QCheckBox* m_launchAtLogin = nullptr;
    QCheckBox* m_statusBarIcon = nullptr;
    QCheckBox* m_autoUpdate = nullptr;
};
