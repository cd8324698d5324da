#include "Platform/Base/Localized.h"

#include <QTest>

class LocalizedTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void placeholdersAreFilled_data()
    {
        QTest::addColumn<QString>("text");
        QTest::addColumn<QStringList>("arguments");
        QTest::addColumn<QString>("filled");
        QTest::newRow("in order") << "%@ has %d" << QStringList { "a", "2" } << "a has 2";
        QTest::newRow("by position") << "%2$d in %1$@" << QStringList { "a", "2" } << "2 in a";
        QTest::newRow("inserted ones stay")
            << "%@, %@: 100%%" << QStringList { "%@ {a|b}", "c" } << "%@ {a|b}, c: 100%";
        QTest::newRow("one") << "%d {file|files}" << QStringList { "1" } << "1 file";
        QTest::newRow("several") << "%d {file|files}" << QStringList { "11" } << "11 files";
    }
    void placeholdersAreFilled()
    {
        QFETCH(QString, text);
        QFETCH(QStringList, arguments);
        QTEST(localizedText(text, arguments), "filled");
    }
};

QTEST_GUILESS_MAIN(LocalizedTest)
#include "LocalizedTest.moc"
