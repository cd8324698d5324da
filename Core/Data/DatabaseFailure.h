#pragma once

#include <exception>
#include <functional>
#include <QString>

/// Tells the application that there is no database it could work with.
namespace DatabaseFailure {

/// Only a damaged file is a reason to give the database up.
using Handler = std::function<void(const QString& reason, bool isDamaged)>;

/// Called on the main queue.
void setHandler(Handler handler);
void report(const std::exception& error);

}
