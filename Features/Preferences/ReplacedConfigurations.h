#pragma once

#include <QStringList>

/// What restores have replaced on this computer, for users who want it back. Each lies in a folder
/// of its own, like a backup.
namespace ReplacedConfigurations {

/// Are there any? Reads none of them.
bool exist();
/// The newest first, without the one that is just what this computer has.
QStringList folders();
/// Takes in the one in this folder. It is known by its digest, so the same one isn't kept twice.
void add(const QString& folder, const QString& digest);
/// What an earlier version has kept, which was only one.
void takeOver();
/// For a restore of something of this size older ones go, if that makes room enough. The newest
/// stays, and so does the one in this folder.
void makeRoom(qint64 size, const QString& wanted = {});

}
