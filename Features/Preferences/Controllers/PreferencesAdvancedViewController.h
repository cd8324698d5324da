#pragma once

#include "Features/Preferences/Controllers/PreferencesPane.h"
#include "Platform/Base/Queues/Rx.h"

class ChoiceBox;
class PlaceholderTextView;

/// The program's own menu over the file manager, plugins without a signature, and variables for
/// scripts.
class PreferencesAdvancedViewController : public PreferencesPane {
    Q_OBJECT
public:
    explicit PreferencesAdvancedViewController(Clock& clock = Clock::system());

    void commitPendingEdits() override;

protected:
    void setupUI() override;
    void loadSettings() override;

private:
    void addAccessibilityControls();
    void addPluginControls();
    void addEnvironmentEditor();

    void triggerClicked(QCheckBox& trigger, bool isOn);
    /// False when the menu can't open with them.
    bool applyAccessibilitySettings();
    void updateAccessibilityStatus();
    void showAccessibilityPermissionAlert();

    void allowUnsignedPluginsClicked(bool isOn);
    void refuseUnsignedPlugins();
    static void setAllowUnsignedPlugins(bool isAllowed);

    void environmentEdited();
    void saveEnvironment();

    Clock& m_clock;
    Label* m_accessibilityStatus = nullptr;
    QCheckBox* m_middleButton = nullptr;
    QCheckBox* m_rightClick = nullptr;
    ChoiceBox* m_systemMenuPosition = nullptr;
    QCheckBox* m_unsignedPlugins = nullptr;
    PlaceholderTextView* m_environment = nullptr;

    Subject<bool> m_environmentEdits;
    /// Typed, and not yet stored.
    bool m_hasNewEnvironment = false;
    bool m_isLoading = false;
};
