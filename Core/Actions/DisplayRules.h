#pragma once

class MenuContext;
class MenuItem;

/// Is the item meant for this selection?
bool isShownFor(const MenuItem& item, const MenuContext& context);
