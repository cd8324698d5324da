#pragma once

#include "Core/Data/MenuTemplate.h"
#include "Platform/Base/Files/StandardFolders.h"

/// The templates that ship with the application, group by group.
QList<MenuTemplate> factoryTemplates();

/// The standard folder that a factory template with this identifier leads to.
std::optional<StandardFolder> standardFolderOfTemplate(const QString& identifier);
