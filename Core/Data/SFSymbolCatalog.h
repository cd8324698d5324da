#pragma once

#include "Platform/Base/Bundle.h"
#include "Platform/Base/Session/SystemVersion.h"

#include <QMap>
#include <QStringList>

/// The names of the symbols that the icon picker offers.
namespace SFSymbolCatalog {

/// System version, such as "11.0", → the names that came with it.
using Catalog = QMap<QString, QStringList>;

/// All names that this system draws, sorted. Read once; on any thread.
const QStringList& availableSymbols();

/// Frequently used names, in the picker's order.
const QStringList& commonSymbols();

/// The bundle's SFSymbolNames.json, or the common names when it can't be used.
Catalog bundledCatalog(const Bundle& bundle = Bundle::main());

/// The names that came with this version or an earlier one, sorted.
QStringList symbols(const Catalog& catalog, const SystemVersion& version);

}
