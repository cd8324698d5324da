#pragma once

#include <QStringList>

/// A path as names one below the other, always from the root: a relative one begins in the working
/// directory. Nothing here looks at the disk.
class PathText {
public:
    /// Throws for an empty path.
    explicit PathText(const QString& path);

    /// Without a slash at the end.
    QString text() const { return '/' + m_names.join('/'); }
    /// "/", then each name.
    QStringList components() const { return QStringList("/") + m_names; }

    /// "/" for the root.
    QString basename() const { return m_names.isEmpty() ? "/" : m_names.last(); }
    /// The basename without its extension.
    QString name() const;
    /// After the last dot, unless that begins or ends the basename or a blank follows.
    QString extension() const;

    PathText parent() const;
    /// One or more names below; slashes at their beginning don't lead back to the root.
    PathText appended(const QString& names) const;
    /// Throws for an empty name.
    PathText withBasename(const QString& basename) const;
    /// Keeps the extension.
    PathText withName(const QString& name) const;
    /// An empty one takes the extension away.
    PathText withExtension(const QString& extension) const;
    /// Without "." and "..".
    PathText normalized() const;
    /// "../b/c", or "." for the same place.
    QString relativeTo(const PathText& base) const;

private:
    PathText() = default;

    QStringList m_names;
};

/// For what takes an item away: throws for a relative path. It is often a name of another folder's
/// list, and would mean an item of the home folder, where the program mostly runs.
void requireWholePath(const QString& path);
