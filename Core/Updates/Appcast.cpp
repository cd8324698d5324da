#include "Core/Updates/Appcast.h"

#include "Core/Data/VersionComparator.h"
#include "Core/Updates/UpdateError.h"
#include "Platform/Base/Web/HttpClient.h"

#include <algorithm>
#include <QXmlStreamReader>

namespace {

const auto itemNamespace = QStringLiteral("urn:net.brenlow.Tevolta.pro:appcast");

/// The reader's own function calls itself for each element inside another: a list with very many
/// would crash the program at every check.
QString textWithMarkup(QXmlStreamReader& feed)
{
    QString text;
    for (int level = 1; level > 0 && !feed.atEnd();) {
        feed.readNext();
        if (feed.isStartElement())
            ++level;
        else if (feed.isEndElement())
            --level;
        else if (feed.isCharacters())
            text += feed.text();
    }
    return text;
}

AppcastItem readItem(QXmlStreamReader& feed)
{
    AppcastItem item;
    while (feed.readNextStartElement()) {
        const auto name = feed.name().toString();
        const bool isOurs = feed.namespaceUri() == itemNamespace;
        if (name == "enclosure") {
            item.url = feed.attributes().value("url").toString();
            item.update.length = feed.attributes().value("length").toLongLong();
            feed.skipCurrentElement();
        } else if (name == "description" && !isOurs) {
            item.notes = textWithMarkup(feed).trimmed();
        } else if (isOurs) {
            const auto text = feed.readElementText(QXmlStreamReader::SkipChildElements).trimmed();
            if (name == "version")
                item.update.version = text;
            else if (name == "build")
                item.update.build = text;
            else if (name == "sha256")
                item.update.sha256 = text;
            else if (name == "signature")
                item.signature = text;
        } else {
            feed.skipCurrentElement();
        }
    }
    return item;
}

bool isComplete(const AppcastItem& item)
{
    const auto& update = item.update;
    return !update.version.isEmpty() && !update.build.isEmpty() && update.length > 0
        && !update.sha256.isEmpty() && !item.signature.isEmpty()
        && HttpRequest::isValidAddress(item.url);
}

}

Appcast::Appcast(const QByteArray& bytes)
{
    QXmlStreamReader feed(bytes);
    bool isFeed = false;
    while (!feed.atEnd()) {
        if (feed.readNext() != QXmlStreamReader::StartElement)
            continue;
        isFeed = isFeed || feed.name() == QLatin1String("rss");
        if (feed.name() == QLatin1String("item")) {
            const auto item = readItem(feed);
            if (isComplete(item))
                m_items.append(item);
        }
    }
    if (feed.hasError() || !isFeed)
        throw UpdateError(UpdateError::InvalidFeed);
}

std::optional<AppcastItem> Appcast::update(const QString& runningBuild, const QString& key) const
{
    auto newer = m_items;
    newer.removeIf([&](const AppcastItem& item) {
        return VersionComparator::compare(item.update.build, runningBuild) <= 0;
    });
    if (newer.isEmpty())
        return std::nullopt;

    std::stable_sort(
        newer.begin(), newer.end(), [](const AppcastItem& left, const AppcastItem& right) {
            return VersionComparator::isLess(right.update.build, left.update.build);
        });
    for (const auto& item : newer) {
        if (item.update.isSigned(item.signature, key))
            return item;
    }
    throw UpdateError(UpdateError::NotVerified);
}
