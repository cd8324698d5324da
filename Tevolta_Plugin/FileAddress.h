#pragma once

#include <optional>
#include <QString>

/// The addresses by which file managers name files, such as `file:///tmp/b%20c.txt`.
namespace FileAddress {

/// The path, without a slash at its end. Nothing for what lies on another machine or in no real
/// folder, such as the trash, and for a name that isn't UTF-8: it couldn't be found again.
std::optional<QString> localPath(const QString& address);

}
