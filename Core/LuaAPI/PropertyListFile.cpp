/*
 * Property lists go between disk and memory as whole trees, and each step that may fail runs in
 * one helper that logs the error and throws it on. Reading takes bytes up to a size limit, parses
 * them and insists on a dictionary as the root. Writing finishes the bytes in memory before it
 * touches the file, so a value that can't be serialized leaves the old contents alone. Turning
 * bytes and dates into text for Lua is a separate call, so a tree that is read, changed and
 * written back keeps its real types.
 */
#include "Core/LuaAPI/PropertyListFile.h"

#include "Core/Lua/LuaValues.h"
#include "Core/LuaAPI/TextForm.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/RegularFile.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/Base64.h"
#include "Platform/Base/Values/PropertyList.h"

namespace {

/// Runs one step; what it throws is logged and begins with these words.
template <class Work>
auto step(const QString& task, const QString& path, const QString& prefix, Work&& work)
{
    // Whatever standard exception comes, the caller gets an AppError; with an empty prefix its
    // text stays as it was.
    try {
        return work();
    } catch (const std::exception& error) {
        Log::error("[LuaPluginAPI] Failed to ", task, " plist ", path, ": ", error);
        throw AppError("PropertyList", 1, prefix + errorText(error));
    }
}

Value withoutNulls(const Value& value)
{
    if (const auto list = value.list()) {
        Value::List items;
        for (const auto& item : *list) {
            // Later items move up: { 1, null, 3 } becomes { 1, 3 }. A null that is itself the root
            // falls through to the end and is returned.
            if (!item.isNull())
                items.append(withoutNulls(item));
        }
        return items;
    }
    if (const auto table = value.dictionary()) {
        Value::Dictionary entries;
        for (auto entry = table->begin(); entry != table->end(); ++entry) {
            if (!entry.value().isNull())
                entries.insert(entry.key(), withoutNulls(entry.value()));
        }
        return entries;
    }
    return value;
}

}

Value PropertyListFile::read() const
{
    const auto bytes
        = step("read", m_path, {}, [&] { return regularFileContents(m_path, mostLuaBytes); });
    const auto root = step("parse", m_path, "Failed to parse plist: " + m_path + ": ",
        [&] { return PropertyList::parse(bytes); });
    if (root.kind() != Value::Kind::Dictionary) {
        Log::error("[LuaPluginAPI] Plist root is not a dictionary: ", m_path);
        throw AppError("PropertyList", 1, "Plist root is not a dictionary: " + m_path);
    }
    return root;
}

void PropertyListFile::write(const Value& root) const
{
    const auto bytes = step("serialize", m_path, "Failed to serialize plist: ", [&] {
        return PropertyList::bytes(withoutNulls(withTextKeys(root)), PropertyList::Form::Xml);
    });
    step("write", m_path, {}, [&] { Files::replaceContents(m_path, bytes); });
    Log::debug("[LuaPluginAPI] Plist written: ", m_path);
}

Value PropertyListFile::forLua(const Value& stored)
{
    return withLeaves(stored, [](const Value& leaf) -> Value {
        if (const auto bytes = leaf.bytes())
            return Base64::text(*bytes);
        if (const auto date = leaf.date()) {
            // Converted first, because the pattern below writes its Z as a plain letter whatever
            // the time zone.
            const auto utc = date->toUTC();
            // "Never" is the year 0 in some programs, which Qt counts as -1.
            return utc.date().year() == -1 ? utc.toString("'0000'-MM-dd'T'HH:mm:ss'Z'")
                                           : utc.toString(Qt::ISODate);
        }
        return leaf;
    });
}
