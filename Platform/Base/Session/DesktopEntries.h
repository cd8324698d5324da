#pragma once

#include <optional>
#include <QList>
#include <QString>
#include <QStringList>

/// An installed application as its `.desktop` file describes it.
struct DesktopEntry {
    /// The file's id with ".desktop", such as "org.gnome.TextEditor.desktop".
    QString id;
    /// The `.desktop` file.
    QString path;
    /// `Name`, and the same in the user's language.
    QString name;
    QString localizedName;
    /// The command line with its field codes.
    QString exec;
    /// Where its program starts, such as beside its data. Empty for no folder of its own.
    QString folder;
    /// A name in the icon theme, or a path. Empty when the picture's disk doesn't answer.
    QString icon;
    QStringList categories;
    /// Types of files that it opens.
    QStringList mimeTypes;
    /// What its windows call themselves, where that isn't the id.
    QString startupWMClass;
    /// Left out of menus, but good for opening files.
    bool isHiddenInMenus = false;
    /// Runs in a terminal, and so has no windows of its own.
    bool needsTerminal = false;
    /// Its command takes only one file: for several, the desktop starts it again and again.
    bool startsForEachFile = false;
    /// Its program lies on a disk that doesn't answer. Who looks there waits.
    bool isOutOfReach = false;

    /// The id without ".desktop".
    QString shortId() const;
    /// The program and its arguments. These files take the place that the entry has for them, else
    /// the end.
    QStringList command(const QStringList& files) const;
};

/// The applications of this desktop, read afresh at each call. Entries that are switched off or
/// whose program is missing don't count.
class DesktopEntries {
public:
    /// By id; a user's own file hides the system's one of the same id.
    static QList<DesktopEntry> all();
    /// With or without ".desktop".
    static std::optional<DesktopEntry> withId(const QString& id);
    static std::optional<DesktopEntry> read(const QString& path);
    /// `Name` in the languages of other users.
    static QStringList translatedNames(const DesktopEntry& entry);
};
