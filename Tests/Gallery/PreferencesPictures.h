#pragma once

#include <QString>

class PreferencesWindowController;

/// The panes of the settings, and the window with the acknowledgments.
void savePreferencesPictures(const QString& name, PreferencesWindowController& preferences);
