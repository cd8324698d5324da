#include "Platform/Base/FileManager.h"
#include "Platform/Base/Json.h"

#include <QDir>
#include <QDirIterator>
#include <QRegularExpression>
#include <QTest>

namespace {

/// Each folder and what its files may include besides their own.
const QList<std::pair<QString, QStringList>> layers {
    { "Platform/Base", {} },
    { "Platform/Images", { "Platform/Base" } },
    { "Platform/Desktop", { "Platform/Base", "Platform/Images" } },
    { "Common/Views", { "Platform" } },
    { "TevoltaHelper", { "Platform/Base", "Core/Actions/ProcessRunner.h" } },
    { "Core", { "Platform", "Common/Views", "TevoltaHelper/Protocol" } },
    { "Features", { "Platform", "Common/Views", "Core" } },
    { "App", { "Platform", "Common/Views", "Core", "Features" } },
    { "Tevolta_Plugin", { "Platform", "Core" } },
    { "FileManager", { "Platform/Base" } },
    // clang-format off
    { "UpdateInstaller", { "Platform/Base", "Core/Data/VersionComparator.h", "Core/Updates/SignedUpdate.h" } },
    // clang-format on
};

struct Source {
    QString path;
    QString text;
};

QList<Source> sourcesBelow(const QString& folder)
{
    // The test program lies in build/<preset>/tests.
    const QDir root(QCoreApplication::applicationDirPath() + "/../../..");
    QList<Source> sources;
    QDirIterator files(
        root.filePath(folder), { "*.cpp", "*.h" }, QDir::Files, QDirIterator::Subdirectories);
    while (files.hasNext()) {
        const auto path = files.next();
        sources.append(
            { root.relativeFilePath(path), QString::fromUtf8(FileManager::contents(path)) });
    }
    return sources;
}

bool liesIn(const QString& file, const QString& place)
{
    return file == place || file.startsWith(place + '/');
}

const QString literalContents = "((?:[^\"\\\\]|\\\\.)*)";

/// The texts of neighbouring literals, as the compiler joins them.
QString joined(const QString& literals)
{
    static const QRegularExpression literal('"' + literalContents + '"');
    QString text;
    for (const auto& match : literal.globalMatch(literals))
        text += match.captured(1);
    return Json::parse('"' + text.toUtf8() + '"').text().value_or(text);
}

QStringList placeholders(const QString& text)
{
    static const QRegularExpression placeholder("%(?:\\d\\$)?[@d]");
    QStringList found;
    for (const auto& match : placeholder.globalMatch(text))
        found.append(match.captured().right(1));
    found.sort();
    return found;
}

}

class SourceRulesTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void layersUseOnlyThoseBelow()
    {
        static const QRegularExpression include(
            "^#include \"([^\"]+/[^\"]+)\"", QRegularExpression::MultilineOption);
        QStringList wrong;
        int seen = 0;
        for (const auto& [folder, allowed] : layers) {
            const auto places = allowed + QStringList { folder };
            for (const auto& source : sourcesBelow(folder)) {
                for (const auto& match : include.globalMatch(source.text)) {
                    const auto included = match.captured(1);
                    const bool isAllowed = std::any_of(places.begin(), places.end(),
                        [&](const QString& place) { return liesIn(included, place); });
                    if (!isAllowed)
                        wrong.append(source.path + " includes " + included);
                    ++seen;
                }
            }
        }
        QVERIFY(seen > 100);
        QVERIFY2(wrong.isEmpty(), qUtf8Printable('\n' + wrong.join('\n')));
    }

    void everyChineseTextHasItsEnglishOne()
    {
        Value::Dictionary english;
        const QDir tables(QCoreApplication::applicationDirPath() + "/../../../Resources/en.lproj");
        for (const auto& name : tables.entryList({ "*.json" }))
            english.insert(*Json::parse(FileManager::contents(tables.filePath(name))).dictionary());

        static const QRegularExpression call(
            "\\blocalized\\(\\s*((?:\"" + literalContents + "\"\\s*)+)");
        static const QRegularExpression chinese("\\p{Han}");
        QStringList wrong;
        int seen = 0;
        for (const auto& [folder, allowed] : layers) {
            for (const auto& source : sourcesBelow(folder)) {
                for (const auto& match : call.globalMatch(source.text)) {
                    const auto text = joined(match.captured(1));
                    if (!text.contains(chinese))
                        continue;
                    ++seen;
                    const auto translation = english.value(text).text();
                    if (!translation)
                        wrong.append(source.path + ": " + text);
                    else if (placeholders(*translation) != placeholders(text))
                        wrong.append(source.path + " has other placeholders: " + *translation);
                }
            }
        }
        QVERIFY(seen > 20);
        QVERIFY2(wrong.isEmpty(), qUtf8Printable('\n' + wrong.join('\n')));
    }
};

QTEST_GUILESS_MAIN(SourceRulesTest)
#include "SourceRulesTest.moc"
