#pragma once

#include "Platform/Desktop/Look/SystemColor.h"
#include "Platform/Images/Symbols.h"

#include <QIcon>

/// A symbol for buttons, menus and views. It is drawn at each painting: sharp on every screen, in
/// the colour of the moment. A name that isn't drawn gives a null icon.
QIcon symbolIcon(const QString& name, SystemColor color = SystemColor::Label,
    Symbols::Weight weight = Symbols::Weight::Regular);
