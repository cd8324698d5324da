#pragma once

#include <optional>
#include <QString>

/// Text inside the query of an address.
class PercentEncoding {
public:
    /// What a query may hold stays, also "&", "=" and "+"; of all else each byte is escaped.
    static QString encoded(const QString& text);
    /// Nothing when an escape is malformed, or when the bytes aren't UTF-8. A "+" stays.
    static std::optional<QString> decoded(const QString& text);
};
