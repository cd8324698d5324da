/*
 * Checks how placeholders in translated texts are filled and how dates are written and read for a
 * language, a region and a time zone. The first test runs through a table. The second changes the
 * default locale and the variables LC_TIME and TZ step by step, so each of its checks depends on
 * the settings made before it.
 */
#include "Platform/Base/Localized.h"
#include "Platform/Base/DateText.h"
#include "Platform/Base/Values/UserCalendar.h"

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
        // Arguments are put in as they are: a %@ or a {a|b} inside one isn't filled or chosen
        // again. Only the %% of the text itself becomes one percent sign.
        QTest::newRow("inserted ones stay")
            << "%@, %@: 100%%" << QStringList { "%@ {a|b}", "c" } << "%@ {a|b}, c: 100%";
        QTest::newRow("one") << "%d {file|files}" << QStringList { "1" } << "1 file";
        // The whole number chooses the form, not its last digit: 1 gives "file", 11 gives "files".
        QTest::newRow("several") << "%d {file|files}" << QStringList { "11" } << "11 files";
    }
    void placeholdersAreFilled()
    {
        QFETCH(QString, text);
        QFETCH(QStringList, arguments);
        QTEST(localizedText(text, arguments), "filled");
    }

    void datesFollowTheLanguage()
    {
        const QDateTime date({ 2026, 3, 4 }, { 17, 5 });
        QLocale::setDefault(QLocale("zh_CN"));
        QCOMPARE(dateText(date), "2026年3月4日 17:05");
        QLocale::setDefault(QLocale("en_US"));
        QVERIFY2(dateText(date).startsWith("Mar 4, 2026, 5:05"), qUtf8Printable(dateText(date)));
        // Many Europeans use English, and their own formats.
        qunsetenv("LC_ALL");
        // LC_ALL outranks LC_TIME, so it had to go first. The words stay English while the order
        // and the 24-hour clock come from the region.
        qputenv("LC_TIME", "de_DE.UTF-8");
        QCOMPARE(dateText(date), "4 Mar 2026, 17:05");
        qputenv("LC_TIME", "en_GB.UTF-8");
        QLocale::setDefault(QLocale("zh_CN"));
        // Second 0 is 1 January 1970 in UTC, a Thursday. Its name follows the language, although
        // LC_TIME names Britain.
        QCOMPARE(UserCalendar().text(0, "EEE"), "周四");
        QLocale::setDefault(QLocale("en_US"));
        for (const auto* written : { "9 Sept 2026", "9 Sep 2026" })
            QVERIFY2(UserCalendar().parse(written, "d MMM yyyy"), written);
        qunsetenv("LC_TIME");
        // What plugins store has the same years and digits everywhere.
        for (const auto* language : { "th_TH", "fa_IR", "ar_EG" }) {
            // Thai locales count Buddhist years, in which 2026 is 2569, and Persian and Egyptian
            // ones have their own digits. Fixed patterns must use neither, in writing or in
            // reading.
            QLocale::setDefault(QLocale(language));
            const auto seconds = double(date.toSecsSinceEpoch());
            QCOMPARE(UserCalendar().text(seconds, "yyyy-MM-dd HH:mm"), "2026-03-04 17:05");
            QCOMPARE(UserCalendar().parse("2026-03-04 17:05", "yyyy-MM-dd HH:mm"), seconds);
        }
        QLocale::setDefault(QLocale("en_US"));
        // Travellers don't start the program anew.
        for (const auto* zone : { "Asia/Tokyo", ":/usr/share/zoneinfo/Asia/Tokyo", "UTC-9" }) {
            // Three spellings of the same offset. In the last one the sign is reversed, as POSIX
            // has it: UTC-9 is nine hours ahead of UTC.
            qputenv("TZ", zone);
            // 17:05 UTC and nine hours make 2:05 on the next day, March 5.
            const auto inTokyo = dateText(QDateTime(date.date(), date.time(), Qt::UTC));
            QVERIFY2(inTokyo.startsWith("Mar 5, 2026, 2:05"), qUtf8Printable(inTokyo));
        }
    }
};

QTEST_GUILESS_MAIN(LocalizedTest)
#include "LocalizedTest.moc"
