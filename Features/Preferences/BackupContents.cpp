#include "Features/Preferences/BackupContents.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/Sql.h"
#include "Core/Plugins/PluginFolder.h"
#include "Core/Plugins/TemporaryItem.h"
#include "Features/Preferences/CloudTransfer.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/Digest.h"

#include <QFileInfo>
#include <sqlite3.h>

namespace {

const QStringList folders { "Resources", "Plugins", "PluginData" };
/// More than any sync program leaves out. Making what a hostile list asks for would take hours.
constexpr int mostAbsentFolders = 10'000;

QString databaseName() { return AppDatabase::defaultDatabaseURL().section('/', -1); }

bool isHidden(const QString& path) { return path.startsWith('.') || path.contains("/."); }

QStringList pluginFolders(SQLite::Database& database)
{
    QStringList names;
    SQLite::Statement rows(database, "SELECT install_path FROM plugins");
    while (rows.executeStep())
        names.append(Sql::value<QString>(rows, 0).section('/', -1));
    return names;
}

}

BackupContents::BackupContents(QString folder)
    : m_folder(std::move(folder))
{
    const auto path = m_folder + '/' + databaseName();
    // Reading a pipe would wait for ever.
    if (!QFileInfo(path).isFile())
        return;
    try {
        auto contents = Files::contents(path);
        m_identity = identityOf(contents);
        const auto seal = BackupRecord::sealOf(contents);
        m_isDatabaseWhole = seal != BackupRecord::Seal::Broken;
        // In memory: SQLite would write beside the file, and the sync program may exchange it.
        SQLite::Database database(":memory:", SQLite::OPEN_READWRITE);
        const auto size = contents.size();
        if (sqlite3_deserialize(database.getHandle(), "main",
                reinterpret_cast<unsigned char*>(contents.data()), size, size,
                SQLITE_DESERIALIZE_READONLY)
            != SQLITE_OK)
            return;
        if (seal == BackupRecord::Seal::Intact)
            m_record = BackupRecord::read(database);
        m_plugins = pluginFolders(database);
    } catch (const std::exception& error) {
        Log::warning("[CloudStorage] Unreadable database in ", m_folder, ": ", error);
    }
}

QString BackupContents::identityOf(const QByteArray& database)
{
    return QString::fromLatin1(Digest::of(database).toHex());
}

bool BackupContents::isEmpty() const
{
    const auto database = m_folder + '/' + databaseName();
    if (Files::isTaken(database) || Files::isTaken(CloudTransfer::placeholder(database)))
        return false;
    const auto& items = present();
    return std::ranges::all_of(items, &BackupRecord::Item::isFolder);
}

QString BackupContents::computer() const { return m_record ? m_record->computer : QString(); }

QDateTime BackupContents::date() const
{
    if (m_record)
        return m_record->date;
    const QFileInfo database(m_folder + '/' + databaseName());
    return database.exists() ? database.lastModified() : QFileInfo(m_folder).lastModified();
}

const BackupRecord::Items& BackupContents::present() const
{
    if (!m_present) {
        QSet<qint64> sizes;
        if (m_record) {
            for (const auto& item : m_record->items)
                sizes.insert(item.size);
        }
        m_present = BackupRecord::itemsIn(m_folder, folders, sizes);
    }
    return *m_present;
}

bool BackupContents::isAsMade() const
{
    if (!m_isDatabaseWhole)
        return false;
    if (!m_record)
        return pluginsWithoutFolder().isEmpty();
    const auto& items = present();
    for (auto item = items.cbegin(); item != items.cend(); ++item) {
        if (!item->isFolder() && !isHidden(item.key()) && !m_record->items.contains(item.key()))
            return false;
    }
    return changedFiles().isEmpty();
}

bool BackupContents::isUnmixed() const
{
    if (!m_isDatabaseWhole || !m_record)
        return false;
    const auto& items = present();
    return std::ranges::all_of(items.asKeyValueRange(), [this](const auto& item) {
        const auto listed = m_record->items.constFind(item.first);
        return listed == m_record->items.cend() || listed->digest == item.second.digest;
    });
}

QByteArray BackupContents::state() const
{
    Digest digest(Digest::Algorithm::SHA256);
    const auto add = [&](const QString& text) { digest.add(text.toUtf8() + '\0'); };
    add(m_identity);
    // The next database may be on its way.
    for (const auto& name : Files::list(m_folder)) {
        const auto attributes = Files::attributes(m_folder + '/' + name);
        add(name);
        add(QString::number(attributes ? attributes->size : 0));
    }
    for (const auto& [path, item] : present().asKeyValueRange()) {
        add(path);
        add(item.digest);
        add(QString::number(item.size));
    }
    return digest.result();
}

QStringList BackupContents::missing() const
{
    QStringList missing;
    if (!m_isDatabaseWhole)
        missing.append(databaseName());
    if (!m_record)
        return missing + pluginsWithoutFolder();
    const auto places = placesByDigest();
    for (const auto& path : changedFiles()) {
        if (!places.contains(m_record->items.value(path).digest))
            missing.append(path);
    }
    const auto absent = absentFolders();
    return absent.size() > mostAbsentFolders ? missing + absent : missing;
}

QStringList BackupContents::absentFolders() const
{
    QStringList absent;
    const auto& items = present();
    for (auto item = m_record->items.cbegin(); item != m_record->items.cend(); ++item) {
        if (item->isFolder() && !items.contains(item.key()))
            absent.append(item.key());
    }
    return absent;
}

QStringList BackupContents::changedFiles() const
{
    QStringList changed;
    const auto& items = present();
    for (auto item = m_record->items.cbegin(); item != m_record->items.cend(); ++item) {
        const auto& path = item.key();
        if (!item->isFolder() && items.value(path).digest != item->digest
            && !items.contains(CloudTransfer::placeholder(path)))
            changed.append(path);
    }
    return changed;
}

QHash<QString, QString> BackupContents::placesByDigest() const
{
    QHash<QString, QString> places;
    const auto& items = present();
    for (auto item = items.cbegin(); item != items.cend(); ++item)
        places.insert(item->digest, item.key());
    return places;
}

QStringList BackupContents::pluginsWithoutFolder() const
{
    QStringList missing;
    for (const auto& name : m_plugins) {
        if (!Files::exists(m_folder + "/Plugins/" + name + "/plugin.json"))
            missing.append("Plugins/" + name);
    }
    return missing;
}

void BackupContents::tidy() const
{
    if (!m_record)
        return;
    const bool isComplete = missing().isEmpty();
    const TemporaryItem renamed(m_folder + "/.renamed");
    Files::makeSingleFolder(renamed.path);
    const auto places = placesByDigest();
    for (const auto& path : changedFiles()) {
        const auto digest = m_record->items.value(path).digest;
        const auto copy = renamed.path + '/' + digest;
        if (places.contains(digest) && !Files::isTaken(copy))
            Files::copy(m_folder + '/' + places.value(digest), copy);
    }
    removeForeignItems();
    putBack(renamed.path, isComplete);
}

void BackupContents::removeForeignItems() const
{
    const auto& items = present();
    for (auto item = items.cbegin(); item != items.cend(); ++item) {
        const auto path = m_folder + '/' + item.key();
        const auto listed = m_record->items.constFind(item.key());
        const bool isForeign = listed == m_record->items.cend() || listed->digest != item->digest;
        // It may have gone with its folder.
        if (!isForeign || !Files::isTaken(path))
            continue;
        PluginFolder::makeWritable(QFileInfo(path).path());
        PluginFolder::remove(path);
        Log::info("[CloudStorage] Not part of the backup: ", item.key());
    }
}

void BackupContents::putBack(const QString& renamed, bool isComplete) const
{
    const bool makesFolders = absentFolders().size() <= mostAbsentFolders;
    auto items = present();
    for (auto item = m_record->items.cbegin(); item != m_record->items.cend(); ++item) {
        const auto& path = item.key();
        if (items.contains(path) && items.value(path).digest == item->digest)
            continue;
        // Only inside the backup, whatever its list says: not behind a link or two dots.
        const auto parent = path.section('/', 0, -2);
        const bool isInside = parent.isEmpty() ? isComplete && folders.contains(path)
                                               : items.contains(parent)
                && items.value(parent).isFolder() && AppPaths::isFolderName(path.section('/', -1));
        if (!isInside || (item->isFolder() && !makesFolders))
            continue;
        if (item->isFolder())
            Files::makeFolder(m_folder + '/' + path);
        else if (Files::isTaken(renamed + '/' + item->digest))
            Files::copy(renamed + '/' + item->digest, m_folder + '/' + path);
        else
            continue;
        items.insert(path, *item);
    }
}
