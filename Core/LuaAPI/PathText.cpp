/*
 * Keeps a path as a list of names split at slashes, so that doubled and trailing slashes vanish
 * and changes work on whole names. The methods that derive another path copy the list, change its
 * end and return the copy; the original stays as it was. Names are compared and cut as text, and
 * ".." stays an ordinary name until normalized() resolves it.
 */
#include "Core/LuaAPI/PathText.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Files/Extension.h"

#include <QDir>

namespace {

QString joined(const QString& name, const QString& extension)
{
    return extension.isEmpty() ? name : name + '.' + extension;
}

}

PathText::PathText(const QString& path)
    : m_names((path.startsWith('/') ? path : QDir::currentPath() + '/' + path)
                  .split('/', Qt::SkipEmptyParts))
{
    // It would be the working directory, which somebody then deletes.
    if (path.isEmpty())
        throw AppError("PathText", 1, "The path is empty");
}

QString PathText::extension() const { return extensionOf(basename()); }

QString PathText::name() const
{
    const auto ending = extension();
    // The 1 is for the dot: "photo.jpg" loses 3 + 1 characters and leaves "photo".
    return ending.isEmpty() ? basename() : basename().chopped(ending.size() + 1);
}

PathText PathText::parent() const
{
    auto parent = *this;
    if (!parent.m_names.isEmpty())
        parent.m_names.removeLast();
    return parent;
}

PathText PathText::appended(const QString& names) const
{
    auto path = *this;
    path.m_names += names.split('/', Qt::SkipEmptyParts);
    return path;
}

PathText PathText::withBasename(const QString& basename) const
{
    const auto folder = parent();
    // Slashes in the new name are split too, so "x/y" leads one folder deeper.
    auto path = folder.appended(basename);
    // It would be the folder, which somebody then deletes.
    if (path.m_names == folder.m_names)
        throw AppError("PathText", 1, "The new name is empty");
    return path;
}

PathText PathText::withName(const QString& name) const
{
    return withBasename(joined(name, extension()));
}

PathText PathText::withExtension(const QString& extension) const
{
    // The root has no name that could take an extension, so it comes back unchanged.
    return m_names.isEmpty() ? *this : parent().appended(joined(name(), extension));
}

PathText PathText::normalized() const
{
    PathText path;
    // The parent of the root is the root, so a surplus ".." drops out: "/../a/./b/../c" becomes
    // "/a/c".
    for (const auto& name : m_names) {
        if (name == "..")
            path = path.parent();
        else if (name != ".")
            path.m_names.append(name);
    }
    return path;
}

QString PathText::relativeTo(const PathText& base) const
{
    const auto [own, other]
        = std::mismatch(m_names.begin(), m_names.end(), base.m_names.begin(), base.m_names.end());
    // One step up for each name of the base after the common beginning: from "/a/x/y" to "/a/b"
    // that makes "../../b".
    QStringList steps(base.m_names.end() - other, "..");
    std::copy(own, m_names.end(), std::back_inserter(steps));
    return steps.isEmpty() ? "." : steps.join('/');
}

void requireWholePath(const QString& path)
{
    if (!path.startsWith('/'))
        throw AppError("PathText", 2, "The path must begin with “/”: " + path);
}
