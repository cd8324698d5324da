#pragma once

#include <QList>

class QDialog;
class QWidget;

/// What the window manager does with windows, ours and those of other programs.
namespace DesktopWindows {

using WindowId = quint32;

/// Shows the window in front of all others and gives it the keys, also while another program is
/// in use. For windows that the user has asked for.
void activate(QWidget& window);

/// Activates a dialog that blocks only its owner. One without an owner blocks nothing, and can be
/// used also while a modal window is open.
void openPanel(QDialog& dialog, QWidget* owner = nullptr);

/// Minimises the windows of all other programs and answers which ones.
QList<WindowId> minimizeOthers();
void restore(const QList<WindowId>& windows);

}
