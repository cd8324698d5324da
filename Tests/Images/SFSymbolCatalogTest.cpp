/*
 * Checks which symbol names are offered to the user. A catalog maps a system version to the names
 * that came with it; it is read from a JSON file in a bundle, and the names no newer than a given
 * system are returned in sorted order. If the file is of no use, the built-in common names take
 * its place. The first test also ties the names to the drawings that exist for them.
 */
#include "Core/Data/SFSymbolCatalog.h"
#include "Platform/Images/Symbols.h"

#include <QDir>
#include <QTemporaryDir>
#include <QTest>

using SFSymbolCatalog::commonSymbols;

class SFSymbolCatalogTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void everyOfferedSymbolIsDrawn()
    {
        const auto& names = SFSymbolCatalog::availableSymbols();
        QVERIFY(std::is_sorted(names.begin(), names.end()));
        // The common names are added because they have to be drawn and offered as well, even when
        // the catalog was read from the file.
        for (const auto& name : names + commonSymbols()) {
            const auto image = Symbols::image(name, 16, Qt::black);
            const auto empty = image.isNull() || image == QImage(image.size(), image.format());
            QVERIFY2(!empty && names.contains(name), qPrintable(name));
        }
    }

    void anUnusableFileGivesTheCommonSymbols_data()
    {
        QTest::addColumn<std::optional<QByteArray>>("contents");
        QTest::addColumn<QStringList>("expected");

        // No contents means that the file isn't written at all, which is different from a file
        // with nothing in it.
        const auto row
            = [](const char* name, std::optional<QByteArray> contents,
                  const QStringList& expected) { QTest::newRow(name) << contents << expected; };
        row("usable", R"({"11.0": ["star", "bell"]})", { "bell", "star" });
        row("missing", std::nullopt, commonSymbols());
        row("malformed", "{\"11.0\": [", commonSymbols());
        row("a list", "[\"star\"]", commonSymbols());
        row("names that aren't texts", R"({"11.0": ["star", 1]})", commonSymbols());
        // This is valid JSON, but a catalog without names would leave nothing to choose from.
        row("empty", "{}", commonSymbols());
    }

    void anUnusableFileGivesTheCommonSymbols()
    {
        QFETCH(std::optional<QByteArray>, contents);
        QFETCH(QStringList, expected);

        const QTemporaryDir folder;
        QVERIFY(QDir(folder.path()).mkdir("Resources"));
        if (contents) {
            QFile file(folder.filePath("Resources/SFSymbolNames.json"));
            QVERIFY(file.open(QIODevice::WriteOnly));
            file.write(*contents);
        }

        // symbols() returns sorted names, so the expected ones are brought into the same order.
        expected.sort();
        const auto catalog = SFSymbolCatalog::bundledCatalog(Bundle(folder.path()));
        QCOMPARE(SFSymbolCatalog::symbols(catalog, SystemVersion::running()), expected);
    }

    void laterSymbolsAreLeftOut_data()
    {
        QTest::addColumn<QString>("since");
        QTest::addColumn<bool>("isAvailable");

        QTest::newRow("earlier") << "10.15" << true;
        QTest::newRow("the same, spelt short") << "13.5" << true;
        QTest::newRow("no number counts as zero") << "13.x" << true;
        // As text "9.9" would come after "13.5"; as numbers 9 is less than 13.
        QTest::newRow("numbers, not letters") << "9.9" << true;
        QTest::newRow("later patch") << "13.5.1" << false;
        QTest::newRow("later") << "14.0" << false;
    }

    void laterSymbolsAreLeftOut()
    {
        QFETCH(QString, since);
        QFETCH(bool, isAvailable);
        const auto names = SFSymbolCatalog::symbols({ { since, { "star" } } }, { 13, 5, 0 });
        QCOMPARE(names.contains("star"), isAvailable);
    }
};

// The symbols are painted into a QImage, which needs no GUI application.
QTEST_GUILESS_MAIN(SFSymbolCatalogTest)
#include "SFSymbolCatalogTest.moc"
