#pragma once

#include "Features/Preferences/Controllers/PreferencesPane.h"

#include <memory>

class AcknowledgmentsWindowController;

/// Name and version of the program, and the ways to its web site and to whom it owes thanks.
class PreferencesAboutViewController : public PreferencesPane {
    Q_OBJECT
public:
    PreferencesAboutViewController();
    ~PreferencesAboutViewController() override;

protected:
    void setupUI() override;

private:
    void showAcknowledgments();

    std::unique_ptr<AcknowledgmentsWindowController> m_acknowledgments;
};
