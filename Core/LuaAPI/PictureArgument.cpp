/*
 * Loads the picture whose path a plugin passes, and words each failure for the plugin. A missing
 * file is told apart first; when loading gives a null picture, unreadPicture() finds the reason.
 */
#include "Core/LuaAPI/PictureArgument.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/RegularFile.h"
#include "Platform/Images/PictureFile.h"

QImage pictureArgument(const LuaArguments& arguments)
{
    const auto fail = [](const QString& text) { throw AppError("LuaPluginAPI", 0, text); };
    const auto [path] = arguments.all<QString>("Missing image path argument");
    if (!Files::isFound(path))
        fail("File not found: " + path);
    const auto picture = PictureFile::load(path);
    if (picture.isNull())
        fail(unreadPicture(path));
    return picture;
}

QString unreadPicture(const QString& path, const QString& complaint)
{
    try {
        // Opened only for the error it throws when the file can't be read. If it opens, the reason
        // is sought in the content.
        openRegularFile(path);
        return complaint + path + ": " + PictureFile::whyUnread(path);
    } catch (const FileError& error) {
        return complaint + path + ": " + error.text();
    }
}
