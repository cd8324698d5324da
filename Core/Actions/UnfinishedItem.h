#pragma once

#include <optional>
#include <QString>

class MenuActionError;
class MenuItem;

/// For an item that can't run as it is: what it lacks, and what its user can do about it. Nothing
/// for all other errors.
std::optional<QString> whatIsMissing(const MenuItem& item, const MenuActionError& error);
