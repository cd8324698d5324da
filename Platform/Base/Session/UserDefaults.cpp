#include "Platform/Base/Session/UserDefaults.h"

#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/FileLock.h"
#include "Platform/Base/Files/FileReplacement.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/RegularFile.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Outcome.h"
#include "Platform/Base/Values/PropertyList.h"

#include <QUrl>

namespace {

/// Holds the same, for the day on which the file is damaged, gone or belongs to somebody else.
/// Whoever lost the settings wouldn't notice that the automatic backup had ended.
QString copyOf(const QString& file) { return file + ".copy"; }

/// Nothing when there is no such file.
std::optional<Value::Dictionary> entriesIn(const QString& file)
{
    const auto bytes = contentsIfThere(file);
    if (!bytes)
        return std::nullopt;
    return PropertyList::parse(*bytes).dictionary().value_or(Value::Dictionary());
}

Value::Dictionary read(const QString& file)
{
    using Entries = Outcome<std::optional<Value::Dictionary>>;
    const auto entries = Entries::of([&] { return entriesIn(file); });
    if (entries && entries.value())
        return *entries.value();
    if (!entries)
        Log::error("[UserDefaults] Can't read ", file, ": ", entries.errorText());
    const auto copy = Entries::of([&] { return entriesIn(copyOf(file)); });
    if (copy && copy.value())
        return *copy.value();
    // A damaged file would otherwise refuse every later value, too.
    if (entries || !errorAs<FileError>(entries.error()))
        return {};
    std::rethrow_exception(entries.error());
}

/// Settings are read and written by views that couldn't do anything about a failure.
template <class Work> bool logFailure(const QString& file, Work&& work)
{
    try {
        work();
        return true;
    } catch (const std::exception& error) {
        Log::error("[UserDefaults] ", file, ": ", error);
        return false;
    }
}

/// Reads, changes and writes while no other process or thread does.
template <class Change> void change(const QString& file, Change&& change)
{
    Files::makeFolder(file.left(file.lastIndexOf('/')), 0700);
    const FileLock lock(file + ".lock");
    auto entries = read(file);
    if (!change(entries))
        return;
    const auto bytes = PropertyList::bytes(entries, PropertyList::Form::Binary);
    replaceOwnFile(file, bytes, 0600);
    // What is stored counts, also where there is no room for both.
    logFailure(file,
        [&] { replaceOwnFile(copyOf(file), bytes, 0600, FileReplacement::Disk::LeftToItself); });
}

}

UserDefaults::UserDefaults(const QString& domain, const QString& folder)
    : m_file(folder + "/Preferences/" + QUrl::toPercentEncoding(domain) + ".plist")
{
}

UserDefaults UserDefaults::standard() { return UserDefaults(Bundle::main().identifier()); }

std::optional<Value> UserDefaults::value(const QString& key) const
{
    Value::Dictionary all;
    logFailure(m_file, [&] { all = entries(); });
    const auto entry = all.constFind(key);
    return entry == all.constEnd() ? std::nullopt : std::optional(*entry);
}

bool UserDefaults::setValue(const QString& key, const Value& value)
{
    return logFailure(m_file, [&] { store(key, value); });
}

void UserDefaults::store(const QString& key, const Value& value)
{
    change(m_file, [&](Value::Dictionary& entries) {
        if (value.isNull())
            return entries.remove(key) > 0;
        auto& entry = entries[key];
        const bool isNew = !(entry == value);
        entry = value;
        return isNew;
    });
}

bool UserDefaults::addValue(const QString& key, const Value& value)
{
    return logFailure(m_file, [&] {
        change(m_file, [&](Value::Dictionary& entries) {
            const auto earlier = entries.value(key);
            if (earlier.isNull()) {
                entries[key] = value;
            } else {
                auto list = earlier.list().value_or(Value::List { earlier });
                list.append(value);
                entries[key] = list;
            }
            return true;
        });
    });
}

std::optional<Value> UserDefaults::take(const QString& key)
{
    std::optional<Value> taken;
    const bool isRemoved = logFailure(m_file, [&] {
        change(m_file, [&](Value::Dictionary& entries) {
            const auto entry = entries.constFind(key);
            if (entry == entries.constEnd())
                return false;
            taken = *entry;
            entries.erase(entry);
            return true;
        });
    });
    // What couldn't be removed will be found by the next taker.
    return isRemoved ? taken : std::nullopt;
}

Value::Dictionary UserDefaults::entries() const { return read(m_file); }
