#include "Features/About/Controllers/AcknowledgmentsWindowController.h"

#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/EscapeKey.h"

AcknowledgmentsWindowController::AcknowledgmentsWindowController()
{
    m_window.setWindowTitle(localized("致谢"));
    m_window.setMinimumSize(400, 300);
    m_window.resize(500, 430);
    auto* layout = new QVBoxLayout(&m_window);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(m_viewController.view());
    closeWithEscape(m_window);
}

void AcknowledgmentsWindowController::showWindow() { DesktopWindows::activateCentered(m_window); }
