#pragma once

#include <QByteArray>
#include <QString>

/// Folders that somebody else has packed. They may forbid their owner to change what is in them.
namespace PluginFolder {
/// A manifest or another text of a plugin. Throws for a pipe, a device or a huge file, any of which
/// would keep the program from starting.
QByteArray text(const QString& file);
/// Gives the owner every right to the folder and to those in it. Links aren't followed.
void makeWritable(const QString& folder);
/// Also deletes what lies in protected folders. Of a link only the link.
void remove(const QString& folder);
/// The same for what nobody needs any more: what can't be deleted stays and is logged.
void discard(const QString& folder);
}
