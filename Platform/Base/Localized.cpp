/*
 * Looks up interface texts in a table that is read once, at the first request, and then fills in
 * their placeholders. A key without an entry serves as its own text, or gives way to the caller's
 * fallback, which is returned unfilled. The table never changes afterwards, so threads can share
 * it without a lock.
 */
#include "Platform/Base/Localized.h"

#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/Json.h"

#include <QDir>
#include <QHash>
#include <QRegularExpression>

namespace {

using Table = QHash<QString, QString>;

/// All files of the language's folder, read as one table.
Table readTable(const QString& language)
{
    Table table;
    const auto folder = Bundle::main().resource(language + ".lproj");
    if (!folder)
        return table;
    // Sorted by name, so that the result is fixed when two files have the same key: the later file
    // wins. A damaged file keeps the entries read before the damage.
    for (const auto& file : QDir(*folder).entryInfoList({ "*.json" }, QDir::Files, QDir::Name)) {
        try {
            const auto entries = Json::parse(Files::contents(file.filePath())).dictionary().value();
            for (auto entry = entries.begin(); entry != entries.end(); ++entry)
                table.insert(entry.key().text().value(), entry.value().text().value());
        } catch (const FileError& error) {
            // Without its sentence, which would be looked up in this very table.
            Log::error("[Localized] Unreadable ", file.filePath(), ": ", error.systemError);
        } catch (const std::exception& error) {
            Log::error("[Localized] Damaged ", file.filePath(), ": ", error);
        }
    }
    return table;
}

const QString* find(const QString& key)
{
    // The language is settled here for the life of the process. Reading the table must not ask for
    // a text itself, as that would enter this initialization again.
    static const auto* table = new Table(readTable(Bundle::preferredLanguage()));
    const auto entry = table->constFind(key);
    return entry == table->constEnd() ? nullptr : &*entry;
}

/// In one pass, so that a placeholder in an inserted name stays as it is.
QString filled(const QString& text, const QStringList& arguments)
{
    // Without arguments nothing is replaced: "%%" stays doubled and a word choice keeps its
    // braces.
    if (arguments.isEmpty())
        return text;
    // Never destroyed, like the table: queues may still ask while the process exits.
    static const auto& placeholder
        = *new QRegularExpression("%(?:(?:(\\d+)\\$)?(?:l*d|@)|%)|\\{([^{}|]*)\\|([^{}|]*)\\}");
    QString result;
    QString inserted;
    qsizetype end = 0;
    qsizetype following = 0;
    for (auto matches = placeholder.globalMatch(text); matches.hasNext();) {
        const auto match = matches.next();
        result += QStringView(text).mid(end, match.capturedStart() - end);
        end = match.capturedEnd();
        if (match.capturedView() == QLatin1String("%%")) {
            result += '%';
            continue;
        }
        // The words follow the argument inserted last. "%d {file|files} in %@" with "1" and "Docs"
        // gives "1 file in Docs"; with "3" it takes "files".
        if (match.hasCaptured(2)) {
            result += match.capturedView(inserted == "1" ? 2 : 3);
            continue;
        }
        // A position counts from 1 and doesn't advance the running index: "%2$@ %@" with "a" and
        // "b" gives "b a". A missing argument becomes empty text.
        const auto index = match.hasCaptured(1) ? match.capturedView(1).toInt() - 1 : following++;
        inserted = arguments.value(index);
        result += inserted;
    }
    result += QStringView(text).mid(end);
    return result;
}

}

QString localizedText(const QString& key, const QStringList& arguments)
{
    const auto* text = find(key);
    return filled(text ? *text : key, arguments);
}

QString localized(const QString& key, const Fallback& fallback)
{
    const auto* text = find(key);
    return text ? *text : fallback.text;
}
