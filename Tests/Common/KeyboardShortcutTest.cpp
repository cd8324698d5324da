/*
 * Checks how shortcuts are read from text and written back. The table gives texts as they may be
 * stored, with the form they should be written in and the key code, or no shortcut at all. The
 * second test goes the other way: it writes shortcuts for all codes below 128 with each set of
 * modifiers, reads them back, and has the key code tables for X11 and Qt confirm the key.
 */
#include "Common/Views/KeyboardShortcut.h"

#include <QTest>

class KeyboardShortcutTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void readsStoredTexts_data()
    {
        QTest::addColumn<QString>("text");
        QTest::addColumn<QString>("written");
        QTest::addColumn<int>("keyCode");

        const auto isNone = [](const QString& text) {
            // -1 stands for no shortcut, since 0 is the code of a real key, as the row for ⌘A
            // shows.
            QTest::addRow("none: %s", qPrintable(text)) << text << QString() << -1;
        };
        // Among these are modifiers without a key, a key without modifiers or with Shift alone,
        // two keys, separators between the parts, and a space at the end.
        for (const auto* text :
            { "", "⌘", "⌘⌥", "K", "⇧K", "⌘ K", "⌘+K", "⌘KK", "⌘?", "⌘F13", "⌘K ", "⌘é" })
            isNone(text);

        QTest::newRow("option") << "⌥K"
                                << "⌥K" << 40;
        QTest::newRow("code 0 is a key") << "⌘A"
                                         << "⌘A" << 0;
        QTest::newRow("twice") << "⌘⌘K"
                               << "⌘K" << 40;
        // Modifiers may be stored in any order but are written in a fixed one, with ⌃ before ⌘.
        QTest::newRow("any order") << "⌘⌃K"
                                   << "⌃⌘K" << 40;
        QTest::newRow("lower case") << "⌘k"
                                    << "⌘K" << 40;
        QTest::newRow("function key") << "⌃⌥f12"
                                      << "⌃⌥F12" << 111;
        QTest::newRow("glyph") << "⌘↩"
                               << "⌘↩" << 36;
        QTest::newRow("word") << "⌘Enter"
                              << "⌘↩" << 36;
        QTest::newRow("long word") << "⌥pagedown"
                                   << "⌥⇟" << 121;
        QTest::newRow("bracket") << "⌃⌘["
                                 << "⌃⌘[" << 33;
    }

    void readsStoredTexts()
    {
        QFETCH(QString, text);
        QFETCH(QString, written);
        QFETCH(int, keyCode);
        const auto shortcut = KeyboardShortcut::parse(text);
        QCOMPARE(shortcut ? int(shortcut->keyCode) : -1, keyCode);
        if (shortcut)
            QCOMPARE(shortcut->displayString(), written);
    }

    void everyKeyReadsBack()
    {
        int named = 0;
        for (KeyCodes::Code code = 0; code < 128; ++code) {
            // Counting up in steps of the lowest modifier bit visits each combination of the
            // adjacent bits, from Shift alone to all of them.
            for (quint64 modifiers = KeyCodes::Shift; modifiers <= KeyCodes::allModifiers;
                 modifiers += KeyCodes::Shift) {
                // Events bring other bits along.
                const KeyboardShortcut shortcut(code, modifiers | 0x100);
                const bool hasName = !shortcut.keyEquivalent().isEmpty();
                const auto read = KeyboardShortcut::parse(shortcut.displayString());
                // Reading must succeed exactly where the key has a name and the shortcut is valid,
                // and must fail for the rest.
                QCOMPARE(read.has_value(), hasName && shortcut.isValid());
                if (!read)
                    continue;
                ++named;
                // The expected value is made without the extra bit, which must not survive the way
                // through the text.
                QCOMPARE(*read, KeyboardShortcut(code, modifiers));
                QCOMPARE(KeyboardShortcut::keyCodeOf(read->keyEquivalent()), code);
                // The menu and the desktop know the key, too.
                QVERIFY(KeyCodes::x11Key(code));
                QCOMPARE(KeyCodes::fromQtKey(KeyCodes::qtKey(code).value()), code);
            }
        }
        // 73 keys have names. Four modifiers have 15 combinations, and Shift alone isn't valid,
        // which leaves 14. The total also proves that the loop didn't skip its checks.
        QCOMPARE(named, 73 * 14);
    }
};

QTEST_GUILESS_MAIN(KeyboardShortcutTest)
#include "KeyboardShortcutTest.moc"
