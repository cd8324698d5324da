#pragma once

#include <exception>
#include <functional>
#include <QString>

/// Tells the application that there is no database it could work with.
namespace DatabaseFailure {

/// A full disk is no reason to give the database up.
using Handler = std::function<void(const QString& reason, bool isDiskFull)>;

/// Called on the main queue.
void setHandler(Handler handler);
void report(const std::exception& error);

}
