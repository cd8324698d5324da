#pragma once

#include <functional>
#include <QString>

/// Tells the application that there is no database it could work with.
namespace DatabaseFailure {

/// Called on the main queue with the reason.
void setHandler(std::function<void(const QString& reason)> handler);
void report(const QString& reason);

}
