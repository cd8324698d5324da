#pragma once

class QString;

/// Names what the application passes over in a plugin's manifest without a word, and the modules
/// that its scripts use without their permission.
void printManifestHints(const QString& folder);
