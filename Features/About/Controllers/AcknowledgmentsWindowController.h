#pragma once

#include "Features/About/Controllers/AcknowledgmentsViewController.h"

/// The window that thanks those whose work the program uses.
class AcknowledgmentsWindowController {
public:
    AcknowledgmentsWindowController();

    QWidget& window() { return m_window; }
    void showWindow();

private:
    QWidget m_window;
    AcknowledgmentsViewController m_viewController;
};
