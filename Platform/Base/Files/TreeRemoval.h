#pragma once

#include <functional>
#include <QString>

/// Deletes an item with all it holds; of a link only the link. Failures are thrown as FileError.
namespace TreeRemoval {

/// Asked before each file. False ends the work with ECANCELED, and what is still there stays.
using Step = std::function<bool()>;

void run(
    const QString& path, const Step& step = [] { return true; });

}
