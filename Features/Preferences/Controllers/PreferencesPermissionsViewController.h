#pragma once

#include "Core/LuaAPI/SystemCapability.h"
#include "Features/Preferences/Controllers/PreferencesPane.h"

#include <map>

/// What the desktop lets plugins do. It only tells; the desktop's own settings change it.
class PreferencesPermissionsViewController : public PreferencesPane {
    Q_OBJECT
protected:
    void setupUI() override;

private:
    void addPermissionRow(SystemCapability capability);
    void updateStatus(SystemCapability capability);

    struct Row {
        Label* status;
        QPushButton* settings;
    };
    std::map<SystemCapability, Row> m_rows;
};
