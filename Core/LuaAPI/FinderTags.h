#pragma once

#include "Platform/Base/Files/ExtendedAttributes.h"

#include <optional>

/// The tags and the comment that a file carries, in the form in which its user's other computers
/// keep them. Links are followed; failures are thrown as SystemError.
class FinderTags {
public:
    explicit FinderTags(const QString& path);

    /// None also when what is stored can't be read.
    QStringList names() const;
    /// Replaces all. Behind a line feed an entry may carry the number of its colour.
    void set(const QStringList& entries);
    /// These two leave the entries of other tags as they are.
    void add(const QString& name);
    void remove(const QString& name);

    std::optional<QString> comment() const;
    void setComment(const QString& comment);

private:
    QStringList entries() const;
    /// Nothing when the file has no such value, or an empty one.
    std::optional<QByteArray> stored(const char* name) const;

    ExtendedAttributes m_attributes;
};
