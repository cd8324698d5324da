#pragma once

#include <QString>

/// Can only root change what lies at this path? The file and every folder above it, links
/// resolved, belong to root, and nobody else may write there.
bool isRootOwned(const QString& path);
