#pragma once

#include <QString>

/// A form with every field type, fresh, loading and filled, and the overlay in its modes.
void saveFormPictures(const QString& prefix);
/// The panels that pick files and colours.
void savePanelPictures(const QString& prefix);
void saveOverlayPictures(const QString& prefix);
