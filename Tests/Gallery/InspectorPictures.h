#pragma once

class QString;

/// Writes pictures of the forms of menu items, and of what opens from them.
void saveInspectorPictures(const QString& prefix);
