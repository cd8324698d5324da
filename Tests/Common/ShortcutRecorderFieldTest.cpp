/*
 * Checks a field that records a shortcut from the keyboard, inside a real window with a line edit
 * before and after it. A click, Space or Return starts the recording; a usable combination, a
 * deleting key, Escape or the loss of focus ends it. Changes arrive through onShortcutChanged and
 * are collected in m_reported. A Ctrl+Q shortcut of the window sets m_hasQuit, which shows whether
 * a key got past the field.
 */
#include "Common/Views/ShortcutRecorderField.h"
#include "Tests/Support/Patience.h"

#include <QApplication>
#include <QLineEdit>
#include <QMainWindow>
#include <QShortcut>
#include <QTest>
#include <QToolButton>
#include <QVBoxLayout>

namespace {

// One key stroke. For a modifier pressed by itself, held contains that modifier, too.
struct Press {
    Qt::Key key;
    Qt::KeyboardModifiers held = {};
};

}

/// A field with "⌘K" in a window whose menu knows Ctrl+Q.
class ShortcutRecorderFieldTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void init()
    {
        m_window = std::make_unique<QWidget>();
        m_field = new ShortcutRecorderField;
        m_field->setShortcutString("⌘K");
        // A removed shortcut arrives without a value and is noted as "none", so that it differs
        // from no report at all.
        m_field->onShortcutChanged = [this](const auto& shortcut) {
            m_reported << (shortcut ? shortcut->displayString() : "none");
        };
        m_reported.clear();
        m_hasQuit = false;
        auto* layout = new QVBoxLayout(m_window.get());
        layout->addWidget(new QLineEdit);
        layout->addWidget(m_field);
        layout->addWidget(new QLineEdit);
        new QShortcut(QKeySequence("Ctrl+Q"), m_window.get(), [this] { m_hasQuit = true; });
        m_window->show();
        m_window->activateWindow();
        // Focus and window shortcuts work in an active window only, so the tests can't start
        // before.
        QVERIFY(QTest::qWaitForWindowActive(m_window.get()));
    }

    // goesOn tells whether the field still records after the last key. In the results, Ctrl is
    // shown as ⌘, Alt as ⌥, Shift as ⇧ and Super as ⌃.
    void recordsKeys_data()
    {
        QTest::addColumn<QList<Press>>("presses");
        QTest::addColumn<QStringList>("reported");
        QTest::addColumn<bool>("goesOn");

        const auto ctrl = Qt::ControlModifier;
        const auto alt = Qt::AltModifier;
        const auto shift = Qt::ShiftModifier;
        const QStringList nothing;
        const auto row
            = [](const char* name, const QList<Press>& presses, const QStringList& reported,
                  bool goesOn) { QTest::newRow(name) << presses << reported << goesOn; };
        row("the menu's own", { { Qt::Key_Q, ctrl } }, { "⌘Q" }, false);
        // Recording the shortcut that is set already is reported like a new one.
        row("the same again", { { Qt::Key_K, ctrl } }, { "⌘K" }, false);
        row("Ctrl is pressed first", { { Qt::Key_Control, ctrl }, { Qt::Key_A, ctrl } }, { "⌘A" },
            false);
        row("Alt is enough", { { Qt::Key_1, alt | shift } }, { "⌥⇧1" }, false);
        row("Super", { { Qt::Key_F5, Qt::MetaModifier } }, { "⌃F5" }, false);
        // The keypad flag is dropped, so this is the same shortcut as with the 7 of the main keys.
        row("keypad", { { Qt::Key_7, ctrl | Qt::KeypadModifier } }, { "⌘7" }, false);
        row("Tab with Alt", { { Qt::Key_Tab, alt } }, { "⌥⇥" }, false);
        // What can't be displayed isn't taken, and the field waits for another key.
        row("a key without a name", { { Qt::Key_Print, ctrl } }, nothing, true);
        // Without Ctrl, Alt or Super a key is no shortcut. Tab is swallowed as well and must not
        // move the focus while recording.
        row("taken away from typing", { { Qt::Key_K }, { Qt::Key_K, shift }, { Qt::Key_Tab } },
            nothing, true);
        row("locks and modifiers alone", { { Qt::Key_CapsLock }, { Qt::Key_Alt, alt } }, nothing,
            true);
        row("a second try", { { Qt::Key_K }, { Qt::Key_L, ctrl } }, { "⌘L" }, false);
        // Deleting counts as a change and is reported, while Escape below leaves ⌘K in place
        // without a report.
        row("Delete removes it", { { Qt::Key_Backspace, ctrl } }, { "none" }, false);
        row("Forward Delete, too", { { Qt::Key_Delete } }, { "none" }, false);
        row("Escape", { { Qt::Key_Escape } }, nothing, false);
        row("Escape with Ctrl", { { Qt::Key_Escape, ctrl } }, nothing, false);
    }

    void recordsKeys()
    {
        QFETCH(QList<Press>, presses);
        QFETCH(QStringList, reported);
        QFETCH(bool, goesOn);

        QTest::mouseClick(m_field, Qt::LeftButton);
        QVERIFY(m_field->isRecording());
        for (const auto& press : presses)
            QTest::keyClick(m_window->windowHandle(), press.key, press.held);

        QCOMPARE(m_reported, reported);
        QCOMPARE(m_field->isRecording(), goesOn);
        // After a recording that a click began, the focus leaves the field together with the end
        // of the recording.
        QCOMPARE(m_field->hasFocus(), goesOn);
        // The focus has to go to another widget of the window instead of getting lost.
        QVERIFY(m_window->focusWidget());
        QVERIFY(!m_hasQuit);
        const auto shown = m_field->shortcut() ? m_field->shortcut()->displayString() : "none";
        // What is displayed agrees with the report; without one, it is still the ⌘K from init.
        QCOMPARE(shown, reported.value(0, "⌘K"));
    }

    // The press of Ctrl+Q ends the recording, but the keyboard goes on repeating it. These repeats
    // must not reach the window's shortcut, or choosing a key would also carry out its command.
    void keyThatIsHeldStaysInTheField()
    {
        QTest::mouseClick(m_field, Qt::LeftButton);
        auto* window = m_window->windowHandle();
        QTest::keyPress(window, Qt::Key_Q, Qt::ControlModifier);
        // The last argument marks the event as an automatic repeat.
        QKeyEvent repeated(QEvent::KeyPress, Qt::Key_Q, Qt::ControlModifier, {}, true);
        for (int count = 0; count < 3; ++count)
            QApplication::sendEvent(window, &repeated);
        QVERIFY(!m_hasQuit);
        QTest::keyPress(window, Qt::Key_K);
        QVERIFY(!m_field->isRecording());
        QTest::keyRelease(window, Qt::Key_Q, Qt::ControlModifier);
        // Once the key was released, a new press is an ordinary one and reaches the window's
        // shortcut.
        QTest::keyClick(window, Qt::Key_Q, Qt::ControlModifier);
        QVERIFY(m_hasQuit);
        QCOMPARE(m_reported, QStringList("⌘Q"));
    }

    void worksWithoutTheMouse()
    {
        auto* window = m_window->windowHandle();
        for (const auto key : { Qt::Key_Space, Qt::Key_Return }) {
            m_field->setFocus(Qt::TabFocusReason);
            QVERIFY(!m_field->isRecording());
            QTest::keyClick(window, key);
            QVERIFY(m_field->isRecording());
            QTest::keyClick(window, Qt::Key_L, Qt::ControlModifier);
            // A recording begun with the keyboard leaves the focus in the field, unlike one begun
            // with the mouse, so that Tab goes on from here.
            QVERIFY(!m_field->isRecording() && m_field->hasFocus());
        }
        QTest::keyClick(window, Qt::Key_Tab);
        QCOMPARE(m_window->focusWidget(), m_window->layout()->itemAt(2)->widget());
    }

    // Losing the focus ends the recording like Escape: the old shortcut stays and nothing is
    // reported.
    void clickElsewhereChangesNothing()
    {
        QTest::mouseClick(m_field, Qt::LeftButton);
        m_window->layout()->itemAt(0)->widget()->setFocus(Qt::MouseFocusReason);
        QVERIFY(!m_field->isRecording());
        QVERIFY(m_reported.isEmpty());
    }

    void buttonRemovesTheShortcut()
    {
        auto* button = m_field->findChild<QToolButton*>();
        QTest::mouseClick(button, Qt::LeftButton);
        QCOMPARE(m_reported, QStringList("none"));
        // There is nothing left to remove, so the button hides.
        QVERIFY(!m_field->shortcut() && !m_field->isRecording() && !button->isVisible());
        // A blank between the signs makes the text unreadable as a shortcut, and the field stays
        // empty.
        m_field->setShortcutString("⌘ K");
        QVERIFY(!m_field->shortcut());
    }

private:
    std::unique_ptr<QWidget> m_window;
    // Belongs to the window through its layout and is replaced together with it in init.
    ShortcutRecorderField* m_field = nullptr;
    QStringList m_reported;
    bool m_hasQuit = false;
};

QTEST_MAIN(ShortcutRecorderFieldTest)
#include "ShortcutRecorderFieldTest.moc"
