/*
 * Translates between calls on the bus and FinderSync. Menu and Click both go through the host's
 * serve(), which sets the context that FinderSync reads and may decline to run the request at all.
 * The menu tree that comes back is flattened into rows that refer to their parents by position,
 * with pictures passed as paths.
 */
#include "Tevolta_Plugin/FileManagerObject.h"

#include "Platform/Base/Values/Characters.h"
#include "Platform/Base/Values/TextColumns.h"
#include "Platform/Images/Symbols.h"

#include <QDBusMetaType>

namespace {

/// File managers show titles whole, and a long one would make their menu as wide as the screen.
QString shortened(const QString& title)
{
    // Counted in columns, not characters, since some characters are wider than others. If every
    // character takes one column, a title of 100 keeps 29 at each end: 29 + 1 + 29 is 59, while 30
    // at each end would make 61.
    constexpr qsizetype widest = 60;
    if (textColumns(title) <= widest)
        return title;
    const Characters characters(title);
    const auto count = characters.count();
    const auto withoutMiddle = [&](qsizetype side) {
        return characters.slice(0, side) + u'…' + characters.slice(count - side, count);
    };
    qsizetype side = 1;
    while (side * 2 < count && textColumns(withoutMiddle(side + 1)) <= widest)
        ++side;
    return withoutMiddle(side);
}

}

// The order and types of the fields form the signature on the bus, "(ixssbb)". The operator below
// has to read them in the same order, and callers depend on it as well.
QDBusArgument& operator<<(QDBusArgument& argument, const MenuRow& row)
{
    argument.beginStructure();
    argument << row.parent << row.tag << row.title << row.icon << row.isEnabled << row.isSeparator;
    argument.endStructure();
    return argument;
}

const QDBusArgument& operator>>(const QDBusArgument& argument, MenuRow& row)
{
    argument.beginStructure();
    argument >> row.parent >> row.tag >> row.title >> row.icon >> row.isEnabled >> row.isSeparator;
    argument.endStructure();
    return argument;
}

FileManagerObject::FileManagerObject(
    FileManagerHost& host, FinderSync& finderSync, MenuPictures& pictures)
    : m_host(host)
    , m_finderSync(finderSync)
    , m_pictures(pictures)
{
    // Qt can only send a reply of Menu once both the row and the list of rows are registered.
    qDBusRegisterMetaType<MenuRow>();
    qDBusRegisterMetaType<QList<MenuRow>>();
}

QList<MenuRow> FileManagerObject::Menu(
    const QString&, const QString& folder, const QStringList& selection)
{
    // Stays empty when the host declines the request or there is no menu.
    QList<MenuRow> rows;
    m_host.serve(folder, selection, [&] {
        if (const auto menu = m_finderSync.menu())
            append(menu->entries, -1, rows);
    });
    return rows;
}

void FileManagerObject::Click(qlonglong tag, const QString& folder, const QStringList& selection,
    bool isFolderShown, qlonglong time)
{
    // A time of 0 means that the caller didn't tell it; the arrival of the call then counts as the
    // click.
    const UserRequest::Clock::time_point told { std::chrono::microseconds(time) };
    const auto clicked = time ? told : UserRequest::Clock::now();
    m_host.serve(
        folder, selection, [&] { m_finderSync.executeMenuItem(tag, isFolderShown, clicked); });
}

QString FileManagerObject::toolbarItemImage() const
{
    const auto plus = Symbols::image("plus", 16, Qt::black, Symbols::Weight::Regular, 2);
    return plus.isNull() ? QString() : m_pictures.file(plus);
}

// Goes depth first, so a parent stands before its children. An entry A with B and C below it,
// followed by D, gives the parents -1, 0, 0, -1.
void FileManagerObject::append(const QList<MenuEntry>& entries, int parent, QList<MenuRow>& rows)
{
    for (const auto& entry : entries) {
        if (entry.kind == MenuEntry::Kind::Separator) {
            rows.append({ .parent = parent, .isSeparator = true });
            continue;
        }
        // Taken before the row is added, this is the index that the row is about to get.
        const auto position = static_cast<int>(rows.size());
        rows.append({ .parent = parent,
            .tag = entry.tag,
            .title = shortened(entry.title),
            .icon = entry.image ? m_pictures.file(*entry.image) : QString(),
            .isEnabled = entry.enabled });
        if (entry.submenu)
            append(entry.submenu->entries, position, rows);
    }
}
