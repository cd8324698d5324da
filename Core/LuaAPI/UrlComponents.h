#pragma once

#include <optional>
#include <QList>
#include <QMap>
#include <QString>

/// An address taken apart, its parts decoded. Unlike QUrl it changes nothing else in them.
struct UrlComponents {
    std::optional<QString> scheme;
    std::optional<QString> user;
    std::optional<QString> password;
    /// An IPv6 address in its brackets.
    std::optional<QString> host;
    std::optional<qint64> port;
    QString path;
    std::optional<QString> query;
    /// The names and values of the query; when an address is put together, they are its query.
    std::optional<QMap<QString, QString>> queryItems;
    std::optional<QString> fragment;

    /// Spaces and Chinese count as if they were escaped, since people copy such addresses. Nothing
    /// when the text is no address.
    static std::optional<UrlComponents> parse(const QString& text);
    /// Nothing when the parts don't fit together.
    std::optional<QString> text() const;

    /// `a=1&b=2`, sorted by name. Of a repeated name the last value counts.
    static QString queryText(const QMap<QString, QString>& items);
    static QMap<QString, QString> itemsOfQuery(const QString& query);
};
