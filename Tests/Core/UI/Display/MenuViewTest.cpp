/*
 * Opens real menus and works them with posted keys, wheel turns and pointer moves, then checks
 * what was chosen, shown or scrolled. The tests that go through MenuView share m_menu: init()
 * refills it, a test may replace its entries, and popUp() shows it and gives back the chosen
 * entry. The callback handed to popUp() runs while the menu is open and has to end it, by choosing
 * or by closing. A failed check in a callback leaves just the callback, so results are carried out
 * in locals and checked once the menu has closed.
 */
#include "Core/UI/MenuView.h"
#include "Core/Data/IconLoader.h"
#include "Core/Data/MenuItem.h"
#include "Core/Data/StoredTexts.h"
#include "Platform/Desktop/Input/InputPoster.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Tests/Support/Patience.h"

#include <QApplication>
#include <QMenu>
#include <QTest>
#include <QTimer>
#include <QWheelEvent>
#include <QWidgetAction>

namespace {

using Record = InputPoster::Record;

// The result of x11Key is dereferenced unchecked, so pass only modifiers that have an X11 key.
quint32 symbol(KeyCodes::Modifier modifier) { return *KeyCodes::x11Key(modifier); }

// Sends half a key stroke, so that a modifier can stay down over several checks. Whoever posts a
// KeyDown has to post the KeyUp as well; press() does both.
void post(Record::Kind kind, quint32 key)
{
    QVERIFY(InputPoster::shared().post({ { .kind = kind, .key = key } }));
}

/// The visible titles of the menu that is open.
QStringList openTitles()
{
    // Stays empty while no menu is open, which lets the callbacks poll it until the menu has
    // appeared.
    QStringList titles;
    if (const auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget())) {
        for (const auto* action : menu->actions()) {
            // Hidden alternates remain among the actions, so an index in this list can differ from
            // one in menu->actions().
            if (action->isVisible())
                titles.append(action->text());
        }
    }
    return titles;
}

}

/// A menu with real keys.
class MenuViewTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void initTestCase() { Appearance::shared().install(); }

    // Qt Test calls this before each test and each data row, so a test may change m_menu without
    // harm to the next.
    void init()
    {
        m_menu = {};
        // The order matters: an alternate follows the entry whose place it takes. Entries without
        // modifiers answer to Command, as the row "usual" shows. "Clean up as root" and "Uploads"
        // claim the same keys on purpose, and the title of 2000 characters has to be shortened.
        m_menu.entries = {
            { .title = "R&D\tnotes", .keyEquivalent = "k" },
            { .title = "As root",
                .keyEquivalent = "k",
                .modifiers = KeyCodes::Command | KeyCodes::Option,
                .isAlternate = true },
            { .title = QString(2000, 'x') },
            { .title = "With Shift",
                .keyEquivalent = "1",
                .modifiers = KeyCodes::Command | KeyCodes::Shift },
            { .title = "Clean up", .keyEquivalent = "u" },
            { .title = "Clean up as root",
                .keyEquivalent = "u",
                .modifiers = KeyCodes::Command | KeyCodes::Option,
                .isAlternate = true },
            { .title = "Uploads",
                .keyEquivalent = "u",
                .modifiers = KeyCodes::Command | KeyCodes::Option },
        };
    }

    void swapsEntriesWhileAltIsHeld()
    {
        // Index 1 is the long title as long as the alternate before it is hidden. Without a menu
        // value(1) is an empty string of size 0, so waiting for this to be nonzero also waits for
        // the menu.
        const auto longTitle = [&] { return openTitles().value(1).size(); };
        QStringList before, held, after;
        const auto chosen = popUp([&] {
            QTRY_VERIFY(longTitle());
            before = openTitles();
            post(Record::Kind::KeyDown, symbol(KeyCodes::Option));
            QTRY_COMPARE(openTitles().first(), "As root");
            post(Record::Kind::KeyUp, symbol(KeyCodes::Option));
            QTRY_COMPARE(openTitles().first(), before.first());
            QVERIFY(longTitle() < 200);
            press({ 0xff54 });
            // The modifier goes down first and up last, so it is still held when the second key
            // chooses the marked entry. That makes it "As root" and not the entry it replaces.
            press({ symbol(KeyCodes::Option), 0xff0d });
        });
        QVERIFY(chosen);
        QCOMPARE(chosen->title, "As root");
        // Qt takes a single "&" in an action's text for a mnemonic and a tab for the start of the
        // shortcut, so the one is doubled and the other becomes a space.
        QCOMPARE(before.first(), "R&&D notes");
    }

    void longMenusStayOnTheScreen()
    {
        // The 300 equal entries take the indices 0 to 299, which puts "A script" at 300 and its
        // alternate at 301.
        m_menu.entries.fill({ .title = "A favourite folder" }, 300);
        m_menu.entries.append({ .title = "A script" });
        m_menu.entries.append({ .title = "A script as root", .isAlternate = true });
        QRect place, placeWithAlt, screen;
        bool isDone = false;
        popUp([&] {
            QTRY_VERIFY(!openTitles().isEmpty());
            auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
            place = menu->geometry();
            screen = menu->screen()->geometry();
            post(Record::Kind::KeyDown, symbol(KeyCodes::Option));
            QTRY_COMPARE(openTitles().last(), "A script as root");
            placeWithAlt = menu->geometry();
            auto* first = menu->actions().first();
            // Scrolling moves the entries within the menu, so the place of the first one tells how
            // far it has scrolled: further down the list means a smaller top.
            const auto top = [&] { return menu->actionGeometry(first).top(); };
            const auto before = top();
            // The wheel acts on what is under the pointer, so the pointer has to be on the menu
            // first.
            QCursor::setPos(place.center());
            const auto turnWheel = [](int button) {
                QVERIFY(InputPoster::shared().post({ { .kind = Record::Kind::Wheel,
                    .button = button,
                    .modifiers = KeyCodes::Option } }));
            };
            // Alt is still down from above; scrolling has to work in both directions while it is
            // held.
            turnWheel(5);
            QTRY_VERIFY(top() < before);
            const auto below = top();
            turnWheel(4);
            QTRY_VERIFY(top() > below);
            post(Record::Kind::KeyUp, symbol(KeyCodes::Option));
            press({ 0xff57 });
            // With Alt released the last visible entry is 300, although the hidden alternate comes
            // after it. Pressing Alt then has to move the mark to 301, or it would stay on an
            // entry that has just been hidden.
            QTRY_COMPARE(menu->activeAction(), menu->actions()[300]);
            post(Record::Kind::KeyDown, symbol(KeyCodes::Option));
            QTRY_COMPARE(menu->activeAction(), menu->actions()[301]);
            isDone = true;
            post(Record::Kind::KeyUp, symbol(KeyCodes::Option));
            press({ 0xff1b });
        });
        QVERIFY(screen.contains(place));
        // One entry takes the place of another, so the number of visible rows and with it the
        // height stay the same.
        QCOMPARE(placeWithAlt.height(), place.height());
        // Fails when a check in the callback gave up before its end.
        QVERIFY(isDone);
    }

    void wheelMarksWhatAClickRuns()
    {
        m_menu.entries.fill({ .title = "A favourite folder" }, 300);
        bool isMarked = false;
        popUp([&] {
            QTRY_VERIFY(!openTitles().isEmpty());
            auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
            // Not where another test has left the pointer: a menu waits until it moves.
            const auto point = menu->rect().center() / 2;
            QCursor::setPos(menu->mapToGlobal(point));
            QTRY_COMPARE(menu->activeAction(), menu->actionAt(point));
            const auto* before = menu->activeAction();
            QVERIFY(InputPoster::shared().post({ { .kind = Record::Kind::Wheel, .button = 5 } }));
            // Both checks are needed: the mark has to change, and it has to be on the entry that
            // now lies under the unmoved pointer, since a click there runs that one.
            QTRY_VERIFY(menu->activeAction() != before);
            QCOMPARE(menu->activeAction(), menu->actionAt(point));
            isMarked = true;
            press({ 0xff1b });
        });
        QVERIFY(isMarked);
    }

    // Works on a plain QMenu, without MenuView. The widget at the top grows from one pixel to the
    // height of an entry, which shifts the rows below by a pixel each time. So the lower edge of
    // the menu cuts the rows at every possible offset.
    void longMenusScrollWhereverTheirLastVisibleEntryEnds()
    {
        QMenu menu;
        auto* first = new QWidgetAction(&menu);
        auto* space = new QWidget;
        first->setDefaultWidget(space);
        menu.addAction(first);
        for (int number = 0; number < 100; ++number)
            menu.addAction("A favourite folder");
        const int entryHeight = menu.actionGeometry(menu.actions().last()).height();
        for (int height = 1; height <= entryHeight; ++height) {
            space->setFixedSize(1, height);
            menu.popup({ 0, 0 });
            // The bottom of the last entry moves up when the menu scrolls down.
            const auto end = [&] { return menu.actionGeometry(menu.actions().last()).bottom(); };
            const auto before = end();
            const QPointF point(20, 20);
            // An angle of -120 is one notch downwards. The event is sent straight to the menu, so
            // the pointer needn't be there.
            QWheelEvent wheel(point, menu.mapToGlobal(point), {}, { 0, -120 }, Qt::NoButton,
                Qt::NoModifier, Qt::NoScrollPhase, false);
            QApplication::sendEvent(&menu, &wheel);
            // The height goes into the message, as it alone tells which round failed.
            QVERIFY2(end() < before, qPrintable(QString::number(height)));
            menu.close();
        }
    }

    void longMenusShowTheLastEntryWhenAKeyChoosesIt()
    {
        m_menu.entries.fill({ .title = "A favourite folder" }, 300);
        const auto submenu = std::make_shared<Menu>();
        submenu->entries = { { .title = "Open" } };
        m_menu.entries.last().submenu = submenu;
        bool isShown = false;
        popUp([&] {
            QTRY_VERIFY(!openTitles().isEmpty());
            auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
            const auto actions = menu->actions();
            constexpr quint32 up = 0xff52;
            // Nothing is marked yet, so going up starts at the last entry, the one that has a
            // submenu.
            press({ up });
            QTRY_COMPARE(menu->activeAction(), actions.last());
            // Read before the next key, which may scroll again. The whole entry has to lie within
            // the menu, not just a part of it.
            isShown = menu->rect().contains(menu->actionGeometry(actions.last()));
            press({ up });
            QTRY_COMPARE(menu->activeAction(), actions[actions.size() - 2]);
            press({ 0xff1b });
        });
        QVERIFY(isShown);
    }

    void emptySubmenusStayClosed()
    {
        m_menu.entries = { { .title = "New group", .submenu = std::make_shared<Menu>() } };
        // Starts as true, so that a callback that gives up early fails the test.
        bool canOpen = true;
        const auto chosen = popUp([&] {
            QTRY_VERIFY(!openTitles().isEmpty());
            const auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
            canOpen = menu->actions().first()->isEnabled();
            // Tries to get into the empty submenu and around it; none of these keys may choose
            // anything.
            for (const quint32 key : { 0xff54, 0xff53, 0xff52, 0xff54, 0xff1b, 0xff1b })
                press({ key });
        });
        QVERIFY(!chosen);
        QVERIFY(!canOpen);
    }

    void submenusStayBesideAMenuThatGrowsWithAlt()
    {
        const auto submenu = std::make_shared<Menu>();
        submenu->entries = { { .title = "Open" } };
        m_menu.entries = { { .title = "Folders", .submenu = submenu }, { .title = "Clean up" },
            { .title = "Clean up as the administrator", .isAlternate = true } };
        QList<int> widths, distances;
        popUp([&] {
            QTRY_VERIFY(!openTitles().isEmpty());
            auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
            auto* first = menu->actions().first();
            menu->setActiveAction(first);
            QTRY_VERIFY(first->menu()->isVisible());
            // Notes the gap between the right edge of the menu and the left edge of its submenu,
            // along with the menu's width.
            const auto measure = [&] {
                widths.append(menu->width());
                distances.append(first->menu()->x() - menu->geometry().right());
            };
            measure();
            post(Record::Kind::KeyDown, symbol(KeyCodes::Option));
            // The alternate has the longer title, so the menu has to widen; without this wait the
            // second measurement might come too early.
            QTRY_VERIFY(menu->width() > widths.first());
            measure();
            post(Record::Kind::KeyUp, symbol(KeyCodes::Option));
            QTRY_COMPARE(menu->width(), widths.first());
            measure();
            menu->close();
        });
        // All three gaps have to equal the first. If the callback gave up early the list is
        // shorter than three and the comparison fails too.
        QCOMPARE(distances, QList<int>(3, distances.value(0)));
    }

    void longMenusScrollAlsoFromASubmenu()
    {
        const auto submenu = std::make_shared<Menu>();
        submenu->entries = { { .title = "Open" } };
        m_menu.entries.fill({ .title = "A customer", .submenu = submenu }, 300);
        bool hasScrolled = false;
        popUp([&] {
            QTRY_VERIFY(!openTitles().isEmpty());
            auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
            auto* first = menu->actions().first();
            menu->setActiveAction(first);
            QTRY_VERIFY(first->menu()->isVisible());
            const auto arrow = menu->mapToGlobal(QPoint(20, menu->height() - 5));
            // The pointer rests five pixels above the menu's lower edge and moves on by one pixel
            // every 200 ms, so that the menu gets several moves and time to scroll while the
            // submenu is open.
            for (int x = 0; x < 5; ++x) {
                QCursor::setPos(arrow + QPoint(x, 0));
                QTest::qWait(200);
            }
            // A negative top means that the first entry has gone beyond the upper edge.
            hasScrolled = menu->actionGeometry(first).top() < 0;
            menu->close();
        });
        QVERIFY(hasScrolled);
    }

    void obeysKeyEquivalents_data()
    {
        QTest::addColumn<QList<quint32>>("keys");
        QTest::addColumn<QString>("title");
        const auto command = symbol(KeyCodes::Command);
        QTest::newRow("usual") << QList<quint32> { command, 'k' } << "R&D\tnotes";
        QTest::newRow("alternate")
            << QList<quint32> { symbol(KeyCodes::Option), command, 'k' } << "As root";
        // Command, Option and "u" fit both "Clean up as root" and "Uploads"; the entry that isn't
        // an alternate wins.
        QTest::newRow("alternate whose keys another entry has")
            << QList<quint32> { symbol(KeyCodes::Option), command, 'u' } << "Uploads";
        QTest::newRow("with a digit")
            << QList<quint32> { command, symbol(KeyCodes::Shift), '1' } << "With Shift";
    }

    void obeysKeyEquivalents()
    {
        QFETCH(QList<quint32>, keys);
        QFETCH(QString, title);
        const auto chosen = popUp([&] {
            QTRY_VERIFY(!openTitles().isEmpty());
            press(keys);
        });
        QVERIFY(chosen);
        QCOMPARE(chosen->title, title);
    }

    void showsSharedKeysOnlyWhereTheyWork()
    {
        m_menu.entries.append(MenuEntry { .title = "Quit", .keyEquivalent = "k" });
        QList<bool> haveKeys;
        popUp([&] {
            QTRY_VERIFY(!openTitles().isEmpty());
            auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
            for (const auto* action : menu->actions())
                haveKeys.append(!action->shortcut().isEmpty());
            press({ 0xff1b });
        });
        // "Clean up as root" shows no keys because "Uploads" has them, and "Quit" shows none
        // because the first entry already has Command and "k". The long title never had any.
        QCOMPARE(haveKeys, QList<bool>({ true, true, false, true, true, false, true, false }));
    }

    void symbolsAreWhiteInTheMarkedRow()
    {
        MenuItem photos("Photos", ActionType::submenu);
        photos.iconType = IconType::sfSymbol;
        photos.iconPath = "camera";
        m_menu.entries = { { .title = photos.title, .image = IconLoader::loadIcon(photos, 16) } };
        int leastBlue = 255;
        popUp([&] {
            QTRY_VERIFY(!openTitles().isEmpty());
            auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
            auto* entry = menu->actions().first();
            menu->setActiveAction(entry);
            auto place = menu->actionGeometry(entry);
            // A square at the left end of the row holds the symbol.
            place.setWidth(place.height());
            // White has a blue of 255 and blends with the row's colour lie below that, so the
            // least blue in the picture has to be that of the row itself. A dark symbol would
            // bring it lower.
            const auto picture = menu->grab(place).toImage();
            for (int x = 0; x < picture.width(); ++x) {
                for (int y = 0; y < picture.height(); ++y)
                    leastBlue = std::min(leastBlue, picture.pixelColor(x, y).blue());
            }
            press({ 0xff1b });
        });
        // Nothing but white, the row's own colour, and what lies between them.
        QCOMPARE(leastBlue, QGuiApplication::palette().color(QPalette::Highlight).blue());
    }

private:
    // The call to MenuView returns only when the menu has closed, so whileOpen is queued
    // beforehand and runs from the event loop of the open menu. It may therefore capture the
    // caller's locals by reference. The result is empty when nothing was chosen.
    std::optional<MenuEntry> popUp(std::function<void()> whileOpen)
    {
        QTimer::singleShot(0, this, std::move(whileOpen));
        // Without an answer the test would wait for ever.
        QTimer::singleShot(60'000, this, [] {
            if (auto* popup = QApplication::activePopupWidget())
                popup->close();
        });
        return MenuView::shared().popUp(m_menu, { 200, 200 });
    }

    /// Presses the keys one after the other and lets go of them.
    static void press(const QList<quint32>& keys)
    {
        // All go down in the given order and come up in reverse: Option and "k" become Option
        // down, "k" down, "k" up, Option up. Modifiers therefore have to come first in the list.
        QList<Record> records;
        for (const auto key : keys)
            records.append({ .kind = Record::Kind::KeyDown, .key = key });
        for (auto key = keys.rbegin(); key != keys.rend(); ++key)
            records.append({ .kind = Record::Kind::KeyUp, .key = *key });
        QVERIFY(InputPoster::shared().post(records));
    }

    // Read by popUp(), so a test has to change it before that call.
    Menu m_menu;
};

QTEST_MAIN(MenuViewTest)
#include "MenuViewTest.moc"
