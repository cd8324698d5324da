#pragma once

#include <QString>

class MainWindowController;

/// The menu in its editor: partly switched off, searched, empty, with a drag over it, and the tour.
void saveDesignerPictures(const QString& prefix, MainWindowController& mainWindow);
