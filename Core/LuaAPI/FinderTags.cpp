#include "Core/LuaAPI/FinderTags.h"

#include "Platform/Base/SystemError.h"
#include "Platform/Base/Values/PropertyList.h"
#include "Platform/Base/Values/Utf8.h"

namespace {

constexpr char tagsAttribute[] = "com.apple.metadata:_kMDItemUserTags";
constexpr char commentAttribute[] = "com.apple.metadata:kMDItemFinderComment";

QString nameOf(const QString& entry) { return entry.section('\n', 0, 0); }

/// Null when the bytes are no property list.
Value parsed(const QByteArray& bytes)
{
    try {
        return PropertyList::parse(bytes);
    } catch (const AppError&) {
        return {};
    }
}

}

FinderTags::FinderTags(const QString& path)
    : m_attributes(path, ExtendedAttributes::Links::Followed)
{
}

std::optional<QByteArray> FinderTags::stored(const char* name) const
{
    try {
        const auto bytes = m_attributes.value(name);
        return bytes.isEmpty() ? std::nullopt : std::optional(bytes);
    } catch (const SystemError& error) {
        if (error.code() == ENODATA)
            return std::nullopt;
        throw;
    }
}

QStringList FinderTags::entries() const
{
    const auto bytes = stored(tagsAttribute);
    return bytes ? parsed(*bytes).textList().value_or(QStringList()) : QStringList();
}

QStringList FinderTags::names() const
{
    QStringList names;
    for (const auto& entry : entries())
        names.append(nameOf(entry));
    return names;
}

void FinderTags::set(const QStringList& entries)
{
    m_attributes.setValue(tagsAttribute, PropertyList::bytes(entries, PropertyList::Form::Binary));
}

void FinderTags::add(const QString& name)
{
    auto tags = entries();
    if (!names().contains(nameOf(name)))
        tags.append(name);
    set(tags);
}

void FinderTags::remove(const QString& name)
{
    auto tags = entries();
    tags.removeIf([&](const QString& entry) { return nameOf(entry) == nameOf(name); });
    set(tags);
}

std::optional<QString> FinderTags::comment() const
{
    const auto bytes = stored(commentAttribute);
    if (!bytes)
        return std::nullopt;
    if (const auto text = parsed(*bytes).text())
        return text;
    return textIfUtf8(*bytes);
}

void FinderTags::setComment(const QString& comment)
{
    m_attributes.setValue(
        commentAttribute, PropertyList::bytes(comment, PropertyList::Form::Binary));
}
