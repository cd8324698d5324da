#pragma once

#include <QString>

class MenuItem;

/// The item's title as the editor, questions, panels and notifications show it.
QString displayTitle(const MenuItem& item);
