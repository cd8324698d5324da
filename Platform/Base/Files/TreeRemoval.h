#pragma once

#include <functional>
#include <QByteArray>
#include <QString>

/// Deletes an item with all it holds; of a link only the link. Failures are thrown as FileError.
namespace TreeRemoval {

/// Asked before each file. False ends the work with ECANCELED, and what is still there stays.
using Step = std::function<bool()>;

/// Nothing of it goes when this user may not delete all.
void run(
    const QString& path, const Step& step = [] { return true; });
/// The same in an open folder, as far as the rights go. No step leads through a link, whatever
/// somebody swaps meanwhile. Answers the error of the system, or 0. When something in the item
/// couldn't be deleted, `inner` gets the way there, which begins with a slash: others may have
/// gone.
int remove(
    int folder, const QByteArray& name, const Step& step = [] { return true; },
    QByteArray* inner = nullptr);
/// Throws when the system won't let us take away the item or anything in it.
void requireRights(
    const QString& path, const Step& step = [] { return true; });

}
