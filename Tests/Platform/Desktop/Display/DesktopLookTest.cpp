/*
 * Checks that the program takes over the look of the desktop: light or dark, its scale, and the
 * sizes and places that follow. Two classes play the desktop: Portal answers over D-Bus, and
 * SettingsProgram publishes XSETTINGS and X resources on the X server. One SettingsProgram starts
 * in initMain(), before Qt connects, and the tests with open windows change the density through
 * it; others make their own for a single test. Environment variables and the shared density belong
 * to the whole process, so tests put them back before they end.
 */
#include "Platform/Base/Files/Files.h"
#include "Platform/Desktop/Input/CancelledWord.h"
#include "Platform/Desktop/Input/IBusStart.h"
#include "Platform/Desktop/Input/WordListPlace.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/DesktopColorScheme.h"
#include "Platform/Desktop/Look/DesktopScale.h"
#include "Platform/Desktop/Look/DesktopTheme.h"
#include "Platform/Desktop/Look/ScaleChanges.h"
#include "Platform/Desktop/Panel/PanelWatcher.h"
#include "Platform/Desktop/Windows/XDisplay.h"
#include "Tests/Support/Failure.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/SessionBus.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDataStream>
#include <QDBusConnection>
#include <QDBusInterface>
#include <QDBusMessage>
#include <QDBusVariant>
#include <QDialog>
#include <QHBoxLayout>
#include <QInputMethod>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QSignalSpy>
#include <QTemporaryDir>
#include <QTest>
#include <thread>

using namespace std::chrono_literals;

/// Plays the desktop's service for settings.
class Portal : public QObject {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.freedesktop.portal.Settings")

public:
    explicit Portal(uint colorScheme)
        : m_colorScheme(colorScheme)
        , m_bus(QDBusConnection::connectToBus(QDBusConnection::SessionBus, "portal"))
    {
        // The object goes first, so whoever sees the name appear can already call it.
        m_bus.registerObject(path, this, QDBusConnection::ExportScriptableContents);
        m_bus.registerService("org.freedesktop.portal.Desktop");
    }

    void setColorScheme(uint colorScheme)
    {
        m_colorScheme = colorScheme;
        auto change
            = QDBusMessage::createSignal(path, "org.freedesktop.portal.Settings", "SettingChanged");
        // The signal carries the value in one variant, unlike the answer of Read().
        change << "org.freedesktop.appearance"
               << "color-scheme" << QVariant::fromValue(QDBusVariant(m_colorScheme));
        m_bus.send(change);
    }

public Q_SLOTS:
    Q_SCRIPTABLE QDBusVariant Read(const QString&, const QString&)
    {
        // A variant inside a variant, as the real portal answers, so a reader has to unwrap it
        // twice.
        return QDBusVariant(QVariant::fromValue(QDBusVariant(m_colorScheme)));
    }

private:
    static constexpr auto path = "/org/freedesktop/portal/desktop";

    uint m_colorScheme;
    QDBusConnection m_bus;
};

/// Plays the program that tells all others the desktop's theme and scaling.
class SettingsProgram {
public:
    // The resources are a property of the root window. They would outlast this object and change
    // the density that later tests find.
    ~SettingsProgram() { setFontDensity({}); }

    // Writes all settings anew as one block in the XSETTINGS format: a header with byte order,
    // serial number and count, then the entries, each with a head and its value.
    void tell(const QByteArray& theme, int scale, const QByteArray& font = "Sans 10",
        int fontDensity = 96)
    {
        // The number goes into the head of each entry, so a call marks all of them as changed.
        ++m_changes;
        QByteArray settings;
        QDataStream stream(&settings, QIODevice::WriteOnly);
        // Must agree with the first byte of the header, where 0 means little-endian.
        stream.setByteOrder(QDataStream::LittleEndian);
        // Has to equal the number of entries written below.
        constexpr quint32 count = 5;
        stream << quint32(0) << quint32(1) << count;
        // A reader must skip this color, 8 bytes long, correctly to reach the entries behind it.
        writeHead(stream, 2, "Gtk/SomeColor");
        stream << quint64(0);
        writeHead(stream, 1, "Net/ThemeName");
        stream << quint32(theme.size());
        writeText(stream, theme);
        writeHead(stream, 0, "Gdk/WindowScalingFactor");
        stream << qint32(scale);
        writeHead(stream, 1, "Gtk/FontName");
        stream << quint32(font.size());
        writeText(stream, font);
        writeHead(stream, 0, "Xft/DPI");
        // The density is told in 1024ths, so 96 becomes 98304.
        stream << qint32(fontDensity * 1024);
        xcb_change_property(m_display.connection(), XCB_PROP_MODE_REPLACE, m_window,
            m_display.atom("_XSETTINGS_SETTINGS"), m_display.atom("_XSETTINGS_SETTINGS"), 8,
            quint32(settings.size()), settings.constData());
        // Announced once, and only when the property is there, since programs may read it as soon
        // as they hear of the manager. Later changes show in the property itself.
        if (!std::exchange(m_isKnown, true))
            announce();
        // The server has it when it answers.
        m_display.pointer();
    }

    void setFontDensity(const QByteArray& density) const
    {
        // An empty density replaces the resources with nothing, so no Xft.dpi is left to find.
        const auto resources
            = density.isEmpty() ? QByteArray() : "Xft.antialias:\t1\nXft.dpi:\t" + density + '\n';
        xcb_change_property(m_display.connection(), XCB_PROP_MODE_REPLACE, m_display.root(),
            XCB_ATOM_RESOURCE_MANAGER, XCB_ATOM_STRING, 8, quint32(resources.size()),
            resources.constData());
        m_display.pointer();
    }

private:
    static void writeText(QDataStream& stream, const QByteArray& text)
    {
        stream.writeRawData(text.constData(), int(text.size()));
        // Pads to a multiple of four: Net/ThemeName with 13 letters gets three zero bytes, Xft/DPI
        // with 7 gets one. The length written before leaves the padding out.
        for (auto size = text.size(); size % 4 != 0; ++size)
            stream << quint8(0);
    }
    void writeHead(QDataStream& stream, quint8 kind, const QByteArray& name) const
    {
        stream << kind << quint8(0) << quint16(name.size());
        writeText(stream, name);
        stream << m_changes;
    }

    void announce() const
    {
        // Owning this selection makes the window the settings manager of screen 0, and an earlier
        // owner loses it. The MANAGER message to the root window tells programs that are already
        // running.
        const auto selection = m_display.atom("_XSETTINGS_S0");
        xcb_set_selection_owner(m_display.connection(), m_window, selection, XCB_CURRENT_TIME);
        xcb_client_message_event_t message = {};
        message.response_type = XCB_CLIENT_MESSAGE;
        message.format = 32;
        message.window = m_display.root();
        message.type = m_display.atom("MANAGER");
        message.data.data32[1] = selection;
        message.data.data32[2] = m_window;
        xcb_send_event(m_display.connection(), false, m_display.root(),
            XCB_EVENT_MASK_STRUCTURE_NOTIFY, reinterpret_cast<const char*>(&message));
    }

    // The window is never shown; it only holds the property and the selection. The display is
    // passed in because this runs while the members are still being initialised.
    static xcb_window_t makeWindow(const XDisplay& display)
    {
        const auto window = xcb_generate_id(display.connection());
        xcb_create_window(display.connection(), XCB_COPY_FROM_PARENT, window, display.root(), 0, 0,
            1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT, 0, nullptr);
        return window;
    }

    // Has to stay before m_window, which is made from it.
    const XDisplay m_display = *XDisplay::open();
    const xcb_window_t m_window = makeWindow(m_display);
    bool m_isKnown = false;
    quint32 m_changes = 0;
};

/// The windows are as light or dark and as large as those of the desktop.
class DesktopLookTest : public QObject {
    Q_OBJECT

public:
    /// Qt listens to the one that it finds when it starts.
    static void initMain()
    {
        // QTEST_MAIN calls initMain() before it creates the application and the test object, hence
        // the static pointer instead of a member.
        m_atStart = new SettingsProgram;
        m_atStart->tell("Greyish", 1);
        // Xfce's programs get the same.
        qputenv("QT_QPA_PLATFORMTHEME", "gnome");
    }

private Q_SLOTS:
    void cleanupTestCase() { delete m_atStart; }

    // The portal's 1 and 2 mean dark and light and outrank the theme, while 0 is no preference and
    // leaves the choice to the theme.
    void followsPortalAndTheme()
    {
        const QTemporaryDir data;
        const SessionBus bus(data.path());
        Portal portal(1);

        auto& appearance = Appearance::shared();
        appearance.install();
        QTRY_COMPARE(appearance.scheme(), ColorScheme::Dark);
        portal.setColorScheme(2);
        QTRY_COMPARE(appearance.scheme(), ColorScheme::Light);
        portal.setColorScheme(1);
        QTRY_COMPARE(appearance.scheme(), ColorScheme::Dark);

        // Without a preference the theme decides, also that of a program which starts only now.
        portal.setColorScheme(0);
        QTRY_COMPARE(appearance.scheme(), ColorScheme::Light);
        SettingsProgram settings;
        // Made before the change, or the signal could be missed.
        const QSignalSpy panelColors(&PanelWatcher::shared(), &PanelWatcher::colorsChanged);
        settings.tell("Greyish-dark", 1);
        QTRY_COMPARE(appearance.scheme(), ColorScheme::Dark);
        QTRY_VERIFY(!panelColors.isEmpty());
        settings.tell("Greyish", 1);
        QTRY_COMPARE(appearance.scheme(), ColorScheme::Light);
        // Nothing in its name tells that Cellar is dark. Its background does, once @base is
        // followed to #282a36. The file has to be there before the theme is told.
        const auto theme = data.filePath("themes/Cellar/gtk-3.0");
        Files::makeFolder(theme);
        Files::createFile(theme + "/gtk.css",
            "@define-color base #282a36;\n@define-color theme_bg_color @base;\n");
        settings.tell("Cellar", 1);
        QTRY_COMPARE(appearance.scheme(), ColorScheme::Dark);
        portal.setColorScheme(2);
        QTRY_COMPARE(appearance.scheme(), ColorScheme::Light);

        const auto darkForm = data.filePath("themes/Hall-dark/gtk-3.0");
        Files::makeFolder(darkForm);
        Files::createFile(darkForm + "/gtk.css", "@define-color theme_bg_color black;");
        // Hall has a dark sibling, so there is a name for either scheme. Cellar is dark itself and
        // has no sibling, so it can't be made light.
        QCOMPARE(themeInScheme("Hall", ColorScheme::Dark), "Hall-dark");
        QCOMPARE(themeInScheme("Hall", ColorScheme::Light), "Hall");
        QCOMPARE(themeInScheme("Cellar", ColorScheme::Light), std::nullopt);
        // Set only for store(), which then fails with the name of the theme that was told last.
        qputenv("XDG_CURRENT_DESKTOP", "XFCE");
        QCOMPARE(failureOf([] { DesktopColorScheme::store(ColorScheme::Light); }),
            "主题「Cellar」没有深色和浅色两种样式。请先选择另一个主题。");
        qunsetenv("XDG_CURRENT_DESKTOP");
    }

    // Neither the box nor the list uses Return itself. It reaches the default button both times,
    // and the box keeps its state.
    void returnPressesTheDefaultButton()
    {
        QDialog dialog;
        QVBoxLayout layout(&dialog);
        QCheckBox box;
        QComboBox list;
        QPushButton button;
        for (QWidget* control : std::initializer_list<QWidget*> { &box, &list, &button })
            layout.addWidget(control);
        button.setDefault(true);
        QSignalSpy presses(&button, &QPushButton::clicked);
        dialog.show();
        QTest::keyClick(&box, Qt::Key_Return);
        QTest::keyClick(&list, Qt::Key_Return);
        QCOMPARE(presses.count(), 2);
        QVERIFY(!box.isChecked());
    }

    void flatButtonsShowThatTheyHaveTheKeys()
    {
        QWidget window;
        QVBoxLayout layout(&window);
        QPushButton first("First");
        QPushButton second("Second");
        layout.addWidget(&first);
        layout.addWidget(&second);
        second.setFlat(true);
        window.show();
        QVERIFY(QTest::qWaitForWindowActive(&window));
        first.setFocus();
        // Taken while the other button has the focus, for comparison. Tab then moves the focus the
        // way a user of the keyboard would.
        const auto before = second.grab().toImage();
        QTest::keyClick(&first, Qt::Key_Tab);
        QVERIFY(second.hasFocus());
        QVERIFY(second.grab().toImage() != before);
    }

    void listsWithoutASelectionShowTheRowOfTheKeys()
    {
        QWidget window;
        QVBoxLayout layout(&window);
        QPushButton button("First");
        QListWidget list;
        // The same text twice, so that only the mark of the current row can make the two pictures
        // differ.
        list.addItems({ "Pictures", "Pictures" });
        layout.addWidget(&button);
        layout.addWidget(&list);
        window.show();
        QVERIFY(QTest::qWaitForWindowActive(&window));
        button.setFocus();
        QTest::keyClick(&button, Qt::Key_Tab);
        QVERIFY(list.hasFocus());
        QVERIFY(list.selectedItems().isEmpty());
        const auto picture = [&](int row) {
            return list.viewport()->grab(list.visualItemRect(list.item(row))).toImage();
        };
        QVERIFY(picture(0) != picture(1));
    }

    void openWindowsStayOnTheScreenWithLargeTexts_data()
    {
        QTest::addColumn<Qt::WindowType>("type");
        QTest::newRow("dialog") << Qt::Dialog;
        QTest::newRow("window") << Qt::Window;
    }
    // With an area of 1000 by 800 the window takes 800 by 640. At 144 instead of 96 the same
    // screen counts only about 667 by 533, so moving the window isn't enough: it has to shrink
    // although its size is fixed.
    void openWindowsStayOnTheScreenWithLargeTexts()
    {
        QFETCH(const Qt::WindowType, type);
        followScaleChanges();
        QWidget window(nullptr, type);
        const auto area = window.screen()->availableGeometry();
        window.setFixedSize(area.size() * 0.8);
        window.move(area.center() / 4);
        window.show();
        QVERIFY(QTest::qWaitForWindowExposed(&window, patience));
        m_atStart->tell("Greyish", 1, "Sans 10", 144);
        // Waits until the screen counts as smaller. Otherwise the next check could pass at once
        // with the old measures.
        QTRY_VERIFY(window.screen()->availableGeometry().width() < area.width());
        QTRY_VERIFY(window.screen()->availableGeometry().contains(window.frameGeometry()));
        // The shared settings go back to 96 for the tests that follow.
        m_atStart->tell("Greyish", 1, "Sans 10", 96);
        QTRY_COMPARE(window.screen()->availableGeometry(), area);
    }

    /// Somebody switches on large text while windows are open.
    void growsWithTheTexts_data()
    {
        QTest::addColumn<QSize>("smallest");
        QTest::addColumn<QSize>("largest");
        QTest::newRow("any size") << QSize(0, 0) << QSize(QWIDGETSIZE_MAX, QWIDGETSIZE_MAX);
        QTest::newRow("one size") << QSize(400, 300) << QSize(400, 300);
    }
    void growsWithTheTexts()
    {
        QFETCH(const QSize, smallest);
        QFETCH(const QSize, largest);
        followScaleChanges();
        // The variable is there just while WordListPlace is constructed, so it doesn't affect
        // anything later.
        qputenv("QT_IM_MODULE", "ibus");
        const WordListPlace wordListPlace;
        qunsetenv("QT_IM_MODULE");
        QWidget window;
        QHBoxLayout layout(&window);
        layout.setContentsMargins(0, 0, 0, 0);
        auto* part = new QWidget;
        // With the window filled in green, a green corner pixel shows that the content really
        // covers the enlarged window and not just its old part.
        part->setPalette(QPalette(Qt::green));
        part->setAutoFillBackground(true);
        layout.addWidget(part);
        window.setMinimumSize(smallest);
        window.setMaximumSize(largest);
        window.resize(400, 300);
        QLineEdit field(&window);
        field.move(100, 50);
        window.show();
        window.activateWindow();
        QVERIFY(QTest::qWaitForWindowActive(&window, patience));
        field.setFocus();

        // Size and color come from one picture, so they can't belong to different moments.
        const auto cornerOnScreen = [&] {
            const auto picture = window.screen()->grabWindow(window.winId()).toImage();
            return qMakePair(
                picture.size(), picture.pixelColor(picture.width() - 1, picture.height() - 1));
        };
        /// Where IBus is told to offer words, in pixels.
        const auto wordList = [&] {
            const auto cursor = QGuiApplication::inputMethod()->cursorRectangle().toRect();
            return window.windowHandle()->mapToGlobal(cursor.topLeft());
        };
        // The pixels grow by density / 96: 120 gives 500 by 375 and 144 gives 600 by 450, while
        // window.size() stays at 400 by 300. The returns to 96 check shrinking too, and the last
        // one leaves the shared settings as they were.
        for (const int density : { 120, 96, 144, 96 }) {
            m_atStart->tell("Greyish", 1, "Sans 10", density);
            QTRY_COMPARE(
                cornerOnScreen(), qMakePair(QSize(400, 300) * density / 96, QColor(Qt::green)));
            QTRY_COMPARE(window.size(), QSize(400, 300));
            // A new text moves the cursor, so a place left over from the round before would be
            // noticed.
            field.setText(QString::number(density));
            const auto cursor = field.inputMethodQuery(Qt::ImCursorRectangle).toRect().topLeft();
            const auto inPixels = field.mapToGlobal(cursor) * density / 96;
            // Two pixels allow for the rounding on both sides.
            QVERIFY((wordList() - inPixels).manhattanLength() <= 2);
        }
    }

    void cancelledWordsStayAway()
    {
        qputenv("QT_IM_MODULE", "ibus");
        const CancelledWord cancelledWord;
        qunsetenv("QT_IM_MODULE");
        QLineEdit field;
        const auto compose = [&](const QString& word) {
            QInputMethodEvent event(word, {});
            QCoreApplication::sendEvent(&field, &event);
        };
        const auto insert = [&](const QString& word) {
            QInputMethodEvent event;
            event.setCommitString(word);
            QCoreApplication::sendEvent(&field, &event);
        };
        // A word is composed, taken back by an empty one and then committed all the same. This
        // late commit must not reach the field.
        compose("word");
        compose({});
        insert("word");
        QCOMPARE(field.text(), "");

        // One that was chosen comes from IBus, which may have hidden it before.
        QDBusInterface ibus("org.freedesktop.IBus", "/", "org.freedesktop.IBus.InputContext");
        compose("word");
        compose({});
        // The events are the same as above. What differs is that the commit now runs in a queued
        // call on an object for IBus's interface.
        QMetaObject::invokeMethod(
            &ibus, [&] { insert("word"); }, Qt::QueuedConnection);
        QTRY_COMPARE(field.text(), "word");
        // Nothing was taken back in between, so this commit counts without such a call.
        compose("s");
        insert("s");
        QCOMPARE(field.text(), "words");
    }

    void waitsForIBus()
    {
        const QTemporaryDir data;
        const SessionBus session(data.path());
        auto bus = QDBusConnection::connectToBus(
            qEnvironmentVariable("DBUS_SESSION_BUS_ADDRESS"), "ibus");
        std::atomic<bool> isThere = false;
        // Declared last, the thread is joined before the flag and the connection that it uses are
        // destroyed.
        const std::jthread ibus([&] {
            std::this_thread::sleep_for(300ms);
            // Set before the name is registered. The other way round, awaitIBus() could return on
            // seeing the name while the flag was still false.
            isThere = true;
            bus.registerService("org.freedesktop.IBus");
        });
        qputenv("QT_IM_MODULE", "ibus");
        awaitIBus(std::chrono::milliseconds(patience));
        qunsetenv("QT_IM_MODULE");
        QVERIFY(isThere);
    }

    // The expected values are those of QT_SCALE_FACTOR and QT_FONT_DPI, empty where none is set. A
    // large font multiplies the scale by its size over 10: 14 gives 1.4, while 11 changes nothing.
    // What Qt enlarges by the density itself is divided out: scale 2 at 120 leaves 2 / 1.25 = 1.6.
    void isAsLargeAsTheDesktop_data()
    {
        QTest::addColumn<int>("scale");
        QTest::addColumn<QByteArray>("font");
        QTest::addColumn<QByteArray>("fontDensity");
        QTest::addColumn<QByteArray>("chosenForQt");
        QTest::addColumn<QByteArray>("expected");
        QTest::addColumn<QByteArray>("expectedDensity");

        const auto row
            = [](const char* name, int scale, const char* font, const char* density,
                  const char* chosen, const char* expected, const char* expectedDensity = "") {
                  QTest::newRow(name)
                      << scale << QByteArray(font) << QByteArray(density) << QByteArray(chosen)
                      << QByteArray(expected) << QByteArray(expectedDensity);
              };
        row("usual", 1, "Cantarell 11", "", "", "");
        row("twice", 2, "Sans 10", "", "", "2");
        row("Qt enlarges by the fonts", 2, "Sans 10", "192", "", "");
        row("Qt enlarges a little", 2, "Sans 10", "120", "", "1.6");
        // 100 is only 1.04 times 96, so it is set to 96 and no factor is needed.
        row("a little is none", 1, "Sans 10", "100", "", "", "96");
        // 200 is set to 192, twice 96. Qt then doubles everything by itself, and no factor is
        // left.
        row("twice and a little", 2, "Sans 10", "200", "", "", "192");
        row("a little, twice", 2, "Sans 10", "100", "", "2", "96");
        // A factor that is already set wins over both scale and font.
        row("the user wants another", 2, "Sans 14", "", "1.5", "1.5");
        row("larger font", 1, "Noto Sans Bold 14", "", "", "1.4");
        row("larger font, twice", 2, "Sans 12.5", "", "", "2.5");
        row("font without a size", 1, "Sans", "", "", "");
    }
    void isAsLargeAsTheDesktop()
    {
        QFETCH(const int, scale);
        QFETCH(const QByteArray, font);
        QFETCH(const QByteArray, fontDensity);
        QFETCH(const QByteArray, chosenForQt);
        SettingsProgram settings;
        settings.tell("Greyish", scale, font);
        settings.setFontDensity(fontDensity);
        if (!chosenForQt.isEmpty())
            qputenv("QT_SCALE_FACTOR", chosenForQt);
        {
            // Changes the environment only as long as it lives. After the block the earlier values
            // are back, which the checks below rely on.
            const DesktopScale forApplication;
            QTEST(qgetenv("QT_SCALE_FACTOR"), "expected");
            QTEST(qgetenv("QT_FONT_DPI"), "expectedDensity");
        }
        // qgetenv() gives an empty array for an unset variable, so this also holds for rows
        // without a chosen factor.
        QCOMPARE(qgetenv("QT_SCALE_FACTOR"), chosenForQt);
        QVERIFY(!qEnvironmentVariableIsSet("QT_FONT_DPI"));
        qunsetenv("QT_SCALE_FACTOR");
    }

    void readsTheDensityWhereItIsTold()
    {
        SettingsProgram settings;
        // Here the 100 stands in the XSETTINGS block alone and not in the resources, and it has to
        // become 96 just the same.
        settings.tell("Greyish", 1, "Sans 10", 100);
        const DesktopScale forApplication;
        QCOMPARE(qgetenv("QT_FONT_DPI"), "96");
    }

    // Under MATE a factor found in the environment doesn't count as the user's choice: the 1 gives
    // way to 2 * 1.4 = 2.8, and QT_FONT_DPI is taken away for as long as the object lives.
    void followsTheDesktopAlsoWhenMateStartsIt()
    {
        SettingsProgram settings;
        settings.tell("Greyish", 2, "Sans 14");
        qputenv("XDG_CURRENT_DESKTOP", "MATE");
        qputenv("QT_SCALE_FACTOR", "1");
        qputenv("QT_FONT_DPI", "96");
        {
            const DesktopScale forApplication;
            QCOMPARE(qgetenv("QT_SCALE_FACTOR"), "2.8");
            QVERIFY(!qEnvironmentVariableIsSet("QT_FONT_DPI"));
        }
        // For the programs that this one starts.
        QCOMPARE(qgetenv("QT_SCALE_FACTOR"), "1");
        QCOMPARE(qgetenv("QT_FONT_DPI"), "96");
        for (const auto* name : { "XDG_CURRENT_DESKTOP", "QT_SCALE_FACTOR", "QT_FONT_DPI" })
            qunsetenv(name);
    }

private:
    inline static SettingsProgram* m_atStart = nullptr;
};

QTEST_MAIN(DesktopLookTest)
#include "DesktopLookTest.moc"
