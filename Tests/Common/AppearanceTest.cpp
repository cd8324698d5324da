/*
 * Compares what views really paint with the colours and texts they were given. One test switches
 * the shared Appearance between schemes while a window is open and looks at single pixels. The
 * other grabs a text view with its hint, with a word being composed, and without a hint, and
 * compares the pictures. The session bus address is replaced before the application starts, so
 * only the tests set the scheme.
 */
#include "Platform/Desktop/Look/Appearance.h"
#include "Common/Views/Label.h"
#include "Common/Views/PlaceholderTextView.h"
#include "Common/Views/TintedBackgroundView.h"
#include "Platform/Desktop/Look/IconView.h"
#include "Platform/Desktop/Look/SymbolIcon.h"
#include "Tests/Support/Patience.h"

#include <QTest>
#include <QVBoxLayout>

/// Open windows follow the desktop from light to dark.
class AppearanceTest : public QObject {
    Q_OBJECT

public:
    /// The session's portal would answer in the middle, and bring its own colours.
    static void initMain() { qputenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/none"); }

private Q_SLOTS:
    void initTestCase() { Appearance::shared().install(); }

    void openViewsChangeTheirColors()
    {
        // Light comes twice, because the way back from dark has to work too.
        const auto schemes = { ColorScheme::Light, ColorScheme::Dark, ColorScheme::Light };

        QWidget window;
        auto* layout = new QVBoxLayout(&window);
        auto* tinted = new TintedBackgroundView;
        tinted->setTintColor(SystemColor::Red);
        // With full alpha the pixel shows the tint itself and not a mix with the window behind it.
        tinted->setTintAlpha(1);
        tinted->setFixedSize(20, 20);
        auto* symbol
            = new IconView(symbolIcon("minus", SystemColor::Green, Symbols::Weight::Bold), 48);
        auto* label = new Label("label", 13, QFont::Normal, SystemColor::SecondaryLabel);
        for (auto* view : std::initializer_list<QWidget*> { tinted, symbol, label })
            layout->addWidget(view);
        window.show();

        const auto colorAt
            = [](QWidget* view, QPoint place) { return view->grab().toImage().pixelColor(place); };
        for (const auto scheme : schemes) {
            Appearance::shared().setScheme(scheme);
            const auto expected = [scheme](SystemColor role) { return role.color(scheme); };
            // The place lies in the layout's margin, where only the window's own background shows.
            // This check retries until the new scheme is drawn, and the ones after it then compare
            // at once.
            QTRY_COMPARE(colorAt(&window, { 1, 1 }), expected(SystemColor::Window));
            QCOMPARE(colorAt(tinted, { 10, 10 }), expected(SystemColor::Red));
            // The middle of the 48-pixel icon lies on the bar of the minus, so the pixel has the
            // symbol's full colour.
            QCOMPARE(colorAt(symbol, { 24, 24 }), expected(SystemColor::Green));
            // Letters have blended edges and thin strokes, so the palette is compared instead of a
            // pixel.
            QCOMPARE(label->palette().color(QPalette::WindowText),
                expected(SystemColor::SecondaryLabel));
        }
    }

    /// Chinese is composed in the field itself, before it is a part of the text.
    void hintsMakeRoomForTheFirstWord()
    {
        PlaceholderTextView area;
        area.setPlaceholderString("Hint\nin two lines");
        const auto hint = area.grab().toImage();
        // The event carries "word" as composed text and commits nothing, so the view's own text is
        // still empty.
        QInputMethodEvent begun("word", {});
        QCoreApplication::sendEvent(&area, &begun);
        const auto word = area.grab().toImage();
        QVERIFY(word != hint);
        // Taking the hint away must not change the picture. If it did, the hint would still have
        // been drawn behind the word.
        area.setPlaceholderString({});
        QCOMPARE(area.grab().toImage(), word);
    }
};

QTEST_MAIN(AppearanceTest)
#include "AppearanceTest.moc"
