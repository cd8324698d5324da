#pragma once

#include <QString>

class MainWindowController;

/// Saves the menu editor with its searches, hints and questions.
void saveEditorPictures(const QString& prefix, MainWindowController& mainWindow);
