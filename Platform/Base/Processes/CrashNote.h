#pragma once

#include <chrono>
#include <QString>

/// Tells the next start which part of the program has crashed it.
namespace CrashNote {

/// From now on, a crash writes the name of its thread into the file.
void keepIn(const QString& file);
/// A crash of the calling thread gets this name. Later ones don't count.
void nameThread(const QString& name, std::chrono::seconds time);

}
