#pragma once

#include "Tevolta_Plugin/FinderSync.h"

#include <QDBusArgument>
#include <QObject>

/// A row of the menu as it crosses the bus. The list is flat, because the bus cuts off whoever
/// sends a message that is nested too deep, and menus may be.
struct MenuRow {
    /// Position of the submenu that holds this row, or -1 at the top level.
    int parent = -1;
    qint64 tag = 0;
    QString title;
    /// Path of a picture, or empty.
    QString icon;
    bool isEnabled = true;
    bool isSeparator = false;
};
Q_DECLARE_METATYPE(MenuRow)

QDBusArgument& operator<<(QDBusArgument& argument, const MenuRow& row);
const QDBusArgument& operator>>(const QDBusArgument& argument, MenuRow& row);

/// What file managers call. Slots and properties are named as they are seen on the bus.
class FileManagerObject : public QObject {
    Q_OBJECT
    // Properties are looked up under this name, methods under the one given when publishing.
    Q_CLASSINFO("D-Bus Interface", "net.brenlow.Tevolta.pro.FinderSync")
    Q_PROPERTY(QStringList MonitoredFolders READ monitoredFolders)
    Q_PROPERTY(QString ToolbarItemName READ toolbarItemName)
    Q_PROPERTY(QString ToolbarItemToolTip READ toolbarItemToolTip)
    Q_PROPERTY(QString ToolbarItemImage READ toolbarItemImage)

public:
    FileManagerObject(FileManagerHost& host, FinderSync& finderSync, MenuPictures& pictures);

    QStringList monitoredFolders() const { return m_host.directoryURLs(); }
    QString toolbarItemName() const { return m_finderSync.toolbarItemName(); }
    QString toolbarItemToolTip() const { return m_finderSync.toolbarItemToolTip(); }
    QString toolbarItemImage() const;

public Q_SLOTS:
    /// The menu for a target folder and a selection; every kind of menu is the same.
    Q_SCRIPTABLE QList<MenuRow> Menu(
        const QString& kind, const QString& folder, const QStringList& selection);
    /// An entry was chosen, perhaps in a window that shows the folder, at this time in microseconds
    /// of the clock that all programs share. A file manager that has run since before an update
    /// doesn't tell it.
    Q_SCRIPTABLE void Click(qlonglong tag, const QString& folder, const QStringList& selection,
        bool isFolderShown = false, qlonglong time = 0);

private:
    void append(const QList<MenuEntry>& entries, int parent, QList<MenuRow>& rows);

    FileManagerHost& m_host;
    FinderSync& m_finderSync;
    MenuPictures& m_pictures;
};
