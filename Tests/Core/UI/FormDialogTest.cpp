/*
 * Builds forms from JSON, shows them as windows, types, clicks and drops into them, and compares
 * what collectValues() gives, which callbacks run and where the keyboard focus goes. Tests find a
 * widget through control() by its accessible name, which is the field's label, and a button
 * through button() by its title. Tests that send keys to the panel's focus widget first wait until
 * the window is active. Scripted alerts and panels answer in place of the user, so they have to
 * exist before the act that opens a dialog and live until it is over. The tables hold acts as
 * functions, so that one test body serves many kinds of field.
 */
#include "Core/UI/FormDialogController.h"

#include "Core/UI/DropZoneView.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Values/Json.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Windows/KeptKeys.h"
#include "Tests/Support/GnomeSession.h"
#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/ScriptedPanels.h"
#include "Tests/Support/UserActs.h"

#include <QAbstractItemView>
#include <QAbstractSpinBox>
#include <QAccessible>
#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QInputMethodEvent>
#include <QLineEdit>
#include <QPushButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QSlider>
#include <QTest>
#include <QTextEdit>
#include <QToolTip>
#include <QtTest/qtestspontaneevent.h>
#include <thread>

namespace {

using Form = std::shared_ptr<FormDialogController>;

// The text has to be a JSON array of fields, as the parsed list is taken without a check.
Form makeForm(const QByteArray& fields, const QString& title = "Form")
{
    return std::make_shared<FormDialogController>(title, Json::parse(fields).list().value());
}

/// By the name that a screen reader gives it.
template <class Control = QWidget> Control* control(const Form& form, const QString& name = "Field")
{
    // The first match wins, so two fields with the same label can't be told apart. Asking for a
    // narrower class, such as QLineEdit, gets at the part of a compound field that takes text.
    for (auto* control : form->panel().findChildren<Control*>()) {
        if (control->accessibleName() == name)
            return control;
    }
    // The tests use the result without a check, so the name has to belong to a field of the form.
    return nullptr;
}

// The title is the key that localized() translates, not the text in the language of the moment, so
// the tests name buttons the same way in every language.
QPushButton* button(const Form& form, const char* title)
{
    for (auto* button : form->panel().findChildren<QPushButton*>()) {
        if (button->text() == localized(title))
            return button;
    }
    return nullptr;
}

/// The buttons below the fields always are.
bool isInSight(const Form& form, const QWidget& widget)
{
    // Both rectangles are brought into the panel's coordinates before they are compared. The whole
    // widget has to lie within the viewport; one that is cut off at an edge doesn't count as in
    // sight.
    const auto* view = form->panel().findChild<QScrollArea*>()->viewport();
    const QRect place(widget.mapTo(&form->panel(), QPoint()), widget.size());
    return !view->isAncestorOf(&widget)
        || QRect(view->mapTo(&form->panel(), QPoint()), view->size()).contains(place);
}

/// Selects what a field holds and types something else.
void replaceText(QWidget* field, const QString& text)
{
    // Ctrl+A has to reach this field, and the selection it makes is what the text then replaces.
    // The text comes in a single key event, so the field sees it as one change however long it is.
    field->setFocus();
    QTest::keyClick(field, Qt::Key_A, Qt::ControlModifier);
    // keyClicks knows only ASCII.
    QTest::sendKeyEvent(QTest::Click, field, Qt::Key_unknown, text, Qt::NoModifier);
}

/// Of a form with one field, which may give none.
Value::Dictionary onlyValue(const QByteArray& json)
{
    // An empty text stands for a field that gives no value, which is not the same as an empty
    // string: that one is written as two quotes and yields an entry. The form's field has to have
    // the id "id".
    return json.isEmpty() ? Value::Dictionary() : Value::Dictionary { { "id", Json::parse(json) } };
}

using Act = std::function<void(const Form&)>;

/// Every type, in the order that a plugin's author reads about them.
const char* everyField = R"([
    {"type": "label", "text": "What is to be done with the files?"},
    {"type": "text", "id": "text", "label": "text"},
    {"type": "secure", "id": "secure", "label": "secure"},
    {"type": "number", "id": "number", "label": "number"},
    {"type": "select", "id": "select", "label": "select", "options": ["a", "b"]},
    {"type": "checkbox", "id": "checkbox", "label": "checkbox"},
    {"type": "separator"},
    {"type": "textarea", "id": "textarea", "label": "textarea"},
    {"type": "password", "id": "password", "label": "password"},
    {"type": "slider", "id": "slider", "label": "slider"},
    {"type": "stepper", "id": "stepper", "label": "stepper"},
    {"type": "file", "id": "file", "label": "file"},
    {"type": "folder", "id": "folder", "label": "folder"},
    {"type": "color", "id": "color", "label": "color"},
    {"type": "date", "id": "date", "label": "date"},
    {"type": "dropzone", "id": "dropzone", "label": "dropzone"}
])";

}

// Lets QTest keep an Act in a table column. The macro specialises a template of Qt, so it has to
// stand outside the unnamed namespace.
Q_DECLARE_METATYPE(Act)

/// Forms as their user meets them: real windows, keys and clicks.
class FormDialogTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void initTestCase() { Appearance::shared().install(); }

    // A row holds the field's JSON without id and label, the value it starts with, an act, and the
    // value afterwards. Both values are JSON too, and an empty last one means that the field gives
    // none.
    void fieldsHoldValues_data()
    {
        QTest::addColumn<QByteArray>("field");
        QTest::addColumn<QByteArray>("initial");
        QTest::addColumn<Act>("act");
        QTest::addColumn<QByteArray>("changed");

        const auto type = [](const QString& text) {
            // The act runs long after this function has returned, so it keeps a copy of the text.
            return Act([text](const Form& form) { replaceText(control(form), text); });
        };
        const auto press = [](Qt::Key key) {
            return Act([key](const Form& form) { QTest::keyClick(control(form), key); });
        };
        const auto choose = [](const char* path) {
            // Only the pointer is kept, so the path has to be a string literal.
            return Act([path](const Form& form) {
                // Lives until the click has returned, since the field asks for a path during the
                // click.
                ScriptedFilePanels panels;
                panels.chooseNext({ path });
                QTest::mouseClick(button(form, "浏览..."), Qt::LeftButton);
            });
        };
        // QTest wants the exact type of each column, so the literals are converted here once and
        // not in every row.
        const auto row = [](const char* name, const char* field, const char* initial,
                             const Act& act, const char* changed) {
            QTest::newRow(name) << QByteArray(field) << QByteArray(initial) << act
                                << QByteArray(changed);
        };

        row("text", R"("type": "text", "default": "a & <b>")", R"("a & <b>")", type("x"), R"("x")");
        // A default keeps its line break, but a text put in by the user becomes one line: the
        // breaks at the ends go and the one between "c" and "d" turns into a space.
        row(
            "text copied with line breaks", R"("type": "text", "default": "a\nb")", R"("a\nb")",
            // In place of the default, which is selected.
            [](const Form& form) { control<QLineEdit>(form)->insert("\nc\nd\n"); }, R"("c d")");
        row("number as text", R"("type": "text", "default": 5)", R"("5")", type("x"), R"("x")");
        row("secure", R"("type": "secure", "default": "s")", R"("s")", type("x"), R"("x")");
        row("password", R"("type": "password", "default": "s")", R"("s")", type("x"), R"("x")");
        // The break at the end goes, while the space within the password stays.
        row(
            "password copied with its line break", R"("type": "password")", R"("")",
            [](const Form& form) { control<QLineEdit>(form)->insert("a b\n"); }, R"("a b")");
        // Unlike "password", and unlike the row before, breaks within the text matter here, as in
        // a key of several lines; then the last one is kept as well.
        row(
            "key of several lines", R"("type": "secure")", R"("")",
            [](const Form& form) { control<QLineEdit>(form)->insert("a\nb\n"); }, R"("a\nb\n")");
        row("number keeps its value", R"("type": "number", "default": 1234567.125)", "1234567.125",
            type("0.5"), "0.5");
        // The value is given back exactly, yet the field shows 0.3, so a 5 typed at the end makes
        // 0.35. If all digits were shown, the result would hardly differ from the default.
        row(
            "rounding errors aren't shown", R"("type": "number", "default": 0.30000000000000004)",
            "0.30000000000000004",
            [](const Form& form) {
                // Moves the cursor behind the text and drops the selection; otherwise the 5 would
                // replace the default.
                control<QLineEdit>(form)->end(false);
                QTest::keyClick(control(form), Qt::Key_5);
            },
            "0.35");
        // A JSON 3 comes back as 3.0, and "x" is no number, so the field then gives no value at
        // all.
        row("whole number is a real one", R"("type": "number", "default": 3)", "3.0", type("x"),
            "");
        row("select", R"("type": "select", "options": ["a", "b"], "default": "b")", R"("b")",
            press(Qt::Key_Up), R"("a")");
        // Without options there is nothing to choose: the value is an empty string and the key
        // changes nothing.
        row("select without options", R"("type": "select")", R"("")", press(Qt::Key_Down), R"("")");
        row("checkbox", R"("type": "checkbox", "default": true)", "true", press(Qt::Key_Space),
            "false");
        // The click goes to the widget around the box, 60 pixels from its left edge, and has to
        // tick the box all the same.
        row(
            "click beside the box", R"("type": "checkbox")", "false",
            [](const Form& form) {
                auto* row = control(form)->parentWidget();
                QTest::mouseClick(row, Qt::LeftButton, {}, { 60, row->height() / 2 });
            },
            "true");
        row("textarea", R"("type": "textarea", "default": "a\nb")", R"("a\nb")", type("x"),
            R"("x")");
        // A value that falls between the slider's positions must not be rounded just because the
        // form was shown.
        row(
            "untouched slider", R"("type": "slider", "min": 0, "max": 1, "default": 0.3333)",
            "0.3333", [](const Form&) {}, "0.3333");
        // Without a default the slider starts at its least value, and without "max" it ends at
        // 100.
        row("slider", R"("type": "slider", "min": 10)", "10.0", press(Qt::Key_End), "100.0");
        // A "max" below "min" leaves a range of one number: the slider stays at 10 even after the
        // End key.
        row("most below least", R"("type": "slider", "min": 10, "max": 5)", "10.0",
            press(Qt::Key_End), "10.0");
        row(
            "arrows count on from what was typed", R"("type": "stepper", "default": 5)", "5.0",
            [](const Form& form) {
                replaceText(control<QLineEdit>(form), "50");
                // The arrows are found as the last child of the field's parent, so a widget added
                // behind them would break this. The click near their top counts up: 50 becomes 51,
                // where the old value would have given 6.
                auto* arrows = control(form)->parentWidget()->findChildren<QWidget*>().last();
                QTest::mouseClick(arrows, Qt::LeftButton, {}, { 10, 5 });
            },
            "51.0");
        row(
            "keys count on from what was typed", R"("type": "stepper", "default": 5)", "5.0",
            [](const Form& form) {
                replaceText(control<QLineEdit>(form), "50");
                QTest::keyClick(control(form), Qt::Key_Up);
            },
            "51.0");
        // A step of 0 must not freeze the field. The value gets from 0 to 1 within three presses
        // and doesn't pass the maximum.
        row(
            "step of nothing", R"("type": "stepper", "step": 0, "max": 1)", "0.0",
            [](const Form& form) {
                for (int press = 0; press < 3; ++press)
                    QTest::keyClick(control(form), Qt::Key_Up);
            },
            "1.0");
        row("file", R"("type": "file")", R"("")", choose("/a/b.txt"), R"("/a/b.txt")");
        row("folder", R"("type": "folder", "default": "/x")", R"("/x")", choose("/a"), R"("/a")");
        // "~root" becomes that user's home folder, and the slash at the end is dropped.
        row(
            "typed path", R"("type": "folder")", R"("")",
            [](const Form& form) { replaceText(control<QLineEdit>(form), "~root/a/"); },
            R"("/root/a")");
        // File managers copy paths as URLs: the scheme goes, the percent codes are decoded as
        // UTF-8, so that "%20" is a space, and the line end is dropped.
        row(
            "path copied on a desktop", R"("type": "folder")", R"("")",
            [](const Form& form) {
                replaceText(control<QLineEdit>(form), "file:///a/%E8%B5%84%20b\r\n");
            },
            R"("/a/资 b")");
        // The quotes and the space behind them go, the space within the path stays.
        row(
            "path copied with its marks", R"("type": "file")", R"("")",
            [](const Form& form) { replaceText(control<QLineEdit>(form), "'/a b' "); },
            R"("/a b")");
        row(
            "file in a folder of its own", R"("type": "file", "default": "/a b/c.txt")",
            R"("/a b/c.txt")",
            [](const Form& form) {
                ScriptedFilePanels panels;
                panels.chooseNext({ "/a b/d.txt" });
                QTest::mouseClick(button(form, "浏览..."), Qt::LeftButton);
                // The panel has to open in the folder of the present file: "/a b" for "/a
                // b/c.txt".
                QCOMPARE(panels.asked().first().directory, "/a b");
            },
            R"("/a b/d.txt")");
        row(
            "dropped path", R"("type": "file", "default": "/x")", R"("/x")",
            [](const Form& form) { UserActs::drop(control(form), { "/a b.txt" }); },
            R"("/a b.txt")");
        // No raw text here: moc takes its "#" for a directive.
        row(
            "color", "\"type\": \"color\", \"default\": \"#0a1B2c\"", "\"#0A1B2C\"",
            [](const Form& form) {
                // The panel answers in lower case, the field gives the colour in upper case, as it
                // also does with a default.
                const ScriptedColorPanels panels("#ff0080");
                QTest::keyClick(control(form), Qt::Key_Space);
            },
            "\"#FF0080\"");
        // Each digit of the short form is doubled: 3, 6 and c become 33, 66 and CC.
        row(
            "short color", "\"type\": \"color\", \"default\": \"#36c\"", "\"#3366CC\"",
            [](const Form&) {}, "\"#3366CC\"");
        // A colour name isn't understood here, and the field falls back to black.
        row(
            "unreadable color", R"("type": "color", "default": "red")", "\"#000000\"",
            [](const Form&) {}, "\"#000000\"");
        // 2024 is a leap year, so the 29th has to be accepted in February.
        row(
            "date", R"("type": "date", "default": "2024-02-28")", R"("2024-02-28")",
            [](const Form& form) {
                control<QAbstractSpinBox>(form)->selectAll();
                QTest::keyClick(control(form), Qt::Key_Up);
                QTest::keyClicks(control(form), "29");
            },
            R"("2024-02-29")");
        // Types match without regard to case or a leading dot, and "jpg" also lets "JPEG" through.
        // The first two paths don't fit, "/B.JPEG" is taken, and "/a.png" is left out because the
        // field takes a single file, which the alert says. The value is a list even so.
        row(
            "dropzone takes the first that fits",
            R"("type": "dropzone", "allowedTypes": ["PNG", ".jpg"])", "[]",
            [](const Form& form) {
                ScriptedAlerts alerts;
                // The alert comes up while the drop is being handled, so its answer has to be
                // ready beforehand.
                alerts.answerNext("确定");
                UserActs::drop(control(form), { "/c.gif", "/none", "/B.JPEG", "/a.png" });
                QCOMPARE(alerts.lastMessage(), "只能选择一个文件。");
            },
            R"(["/B.JPEG"])");
        // New paths are added behind the default, and one that is there already is added again.
        row(
            "dropzone collects", R"("type": "dropzone", "multiple": true, "default": "/a")",
            R"(["/a"])",
            [](const Form& form) {
                UserActs::drop(control(form), { "/b", "/a" });
            },
            R"(["/a","/b","/a"])");
        // What fits is added even when other files are refused; the alert names just the refused
        // ones, without their folders.
        row(
            "dropzone says what it refuses",
            R"("type": "dropzone", "allowedTypes": ["png"], "multiple": true, "default": "/a.png")",
            R"(["/a.png"])",
            [](const Form& form) {
                ScriptedAlerts alerts;
                alerts.answerNext("确定");
                UserActs::drop(control(form), { "/b.txt", "/b.png", "/c.txt" });
                QCOMPARE(alerts.asked().first().detail, "未添加：\nb.txt\nc.txt");
            },
            R"(["/a.png","/b.png"])");
        // One path that isn't local refuses the whole drop, "/a.jpg" included. The message shows
        // the URL decoded, with "%20" as a space and the host in lower case, as QUrl keeps it.
        row(
            "dropzone can't use files of a phone", R"("type": "dropzone", "multiple": true)", "[]",
            [](const Form& form) {
                ScriptedAlerts alerts;
                alerts.answerNext("确定");
                UserActs::drop(control(form), { "/a.jpg", "mtp://Phone/Photos/b%20c.jpg" });
                QCOMPARE(
                    alerts.asked().first().detail, "未添加：\n/a.jpg\nmtp://phone/Photos/b c.jpg");
            },
            "[]");
        row(
            "dropzone is clicked", R"("type": "dropzone")", "[]",
            [](const Form& form) {
                ScriptedFilePanels panels;
                panels.chooseNext({ "/a" });
                QTest::mouseClick(control(form), Qt::LeftButton);
            },
            R"(["/a"])");
    }

    void fieldsHoldValues()
    {
        QFETCH(QByteArray, field);
        QFETCH(QByteArray, initial);
        QFETCH(Act, act);
        // Initial and changed are compared as bytes further down, so a row whose value stays has
        // to write both alike: "10" and "10.0" would count as a change.
        QFETCH(QByteArray, changed);
        // The row's text goes behind the id and the label, which is why it has neither braces nor
        // a comma at its end.
        const auto form = makeForm("[{\"id\": \"id\", \"label\": \"Field\", " + field + "}]");
        form->showNonBlocking();
        QVERIFY(QTest::qWaitForWindowActive(&form->panel(), patience));

        QCOMPARE(form->collectValues(), onlyValue(initial));
        // This is asked of the class and not of the form, and a form that merely shows its
        // defaults doesn't count as filled in.
        QVERIFY(!FormDialogController::isAnyFilledIn());
        act(form);
        QCOMPARE(form->collectValues(), onlyValue(changed));
        // Whoever quits the program is asked then.
        QCOMPARE(FormDialogController::isAnyFilledIn(), changed != initial);
    }

    // An empty value means that the text isn't accepted in that language. Where a sign can be read
    // in two ways, the rows show which reading wins.
    void writtenNumbersAndDates_data()
    {
        QTest::addColumn<QString>("language");
        QTest::addColumn<QByteArray>("type");
        QTest::addColumn<QString>("text");
        QTest::addColumn<QByteArray>("value");
        const auto row
            = [](const char* language, const char* type, const char* text, const char* value) {
                  // The name is made of the language and the text, so each pair may occur once if
                  // the names are to tell the rows apart.
                  QTest::addRow("%s %s", language, text) << QString(language) << QByteArray(type)
                                                         << QString(text) << QByteArray(value);
              };
        // The dot groups thousands in German, and three digits follow it, so this is 1250 and not
        // 1.25.
        row("de_DE", "number", "-1.250", "-1250.0");
        row("de_DE", "number", "1.250.000,50", "1250000.5");
        row("es_ES", "number", "1.250", "1250.0");
        // An ordinary space groups as well, since hardly anybody can type the special space that
        // the locale uses.
        row("fr_FR", "number", "1 250,5", "1250.5");
        // A no-break space is accepted too, although the dot is the usual sign in German.
        row("de_DE", "number", "1\u00A0250,5", "1250.5");
        row("de_CH", "number", "1'250.50", "1250.5");
        // The apostrophe groups in Switzerland and the dot is the decimal sign, so the same text
        // that means 1250 in Germany means 1.25 here.
        row("de_CH", "number", "1.250", "1.25");
        row("de_AT", "number", "1.250", "1250.0");
        row("pt_PT", "number", "1.250,50", "1250.5");
        // Groups of two digits before the last three are usual in India.
        row("en_IN", "number", "1,25,000", "125000.0");
        // Two digits can't be a group of thousands, so the dot is taken for a decimal sign even in
        // German.
        row("de_DE", "number", "12.50", "12.5");
        // No group of thousands follows a lone zero, so this is a fraction as well.
        row("de_DE", "number", "0.125", "0.125");
        row("de_DE", "number", "0,125", "0.125");
        row("en_US", "number", "1,250.50", "1250.5");
        // In English the comma isn't taken for a decimal sign, not even where it can't be
        // grouping. The field gives nothing rather than a number that may be wrong.
        row("en_US", "number", "1250,50", "");
        row("en_US", "number", "0,125", "");
        // The raised 2 must not pass for a digit, which would make 102 of this.
        row("en_US", "number", "10²", "");
        // Chinese input methods can produce full-width signs and digits; they count like the
        // ordinary ones.
        row("zh_CN", "number", "－９０．５", "-90.5");
        // The ISO form is understood whatever the language is, also without its hyphens.
        row("de_DE", "date", "2026-11-30", R"("2026-11-30")");
        row("de_DE", "date", "20261130", R"("2026-11-30")");
        row("de_DE", "date", "3.1.27", R"("2027-01-03")");
        row("de_DE", "date", "24. 12. 2026", R"("2026-12-24")");
        // The month comes first in American English, so this is the third of January.
        row("en_US", "date", "1/3/2027", R"("2027-01-03")");
        // Two digits of a year can mean either century: 76 becomes 1976, while 27 in the German
        // row above becomes 2027.
        row("en_US", "date", "12/24/76", R"("1976-12-24")");
        row("en_US", "date", "24.12.2026", "");
        row("zh_CN", "date", "2026/1/3", R"("2026-01-03")");
        row("zh_CN", "date", "２０２６年１月３日", R"("2026-01-03")");
        // Six digits without separators could be read in several orders, so they give no date.
        row("zh_CN", "date", "241226", "");
    }

    void writtenNumbersAndDates()
    {
        QFETCH(QString, language);
        QFETCH(QByteArray, type);
        QFETCH(QString, text);
        QFETCH(QByteArray, value);
        // Keeps the present locale before it is changed and puts it back however the test ends. A
        // failed QCOMPARE returns at once, and the tests after it would otherwise run in the wrong
        // language.
        const auto end = qScopeGuard([before = QLocale()] { QLocale::setDefault(before); });
        // Set before the form is made, so that its field is built in this language.
        QLocale::setDefault(QLocale(language));
        const auto form
            = makeForm(R"([{"id": "id", "label": "Field", "type": ")" + type + R"("}])");
        form->showNonBlocking();
        replaceText(control(form), text);
        QCOMPARE(form->collectValues(), onlyValue(value));
    }

    void whatIsNoNumberIsAskedForAgain()
    {
        ScriptedAlerts alerts;
        alerts.answerNext("确定");
        const auto form = makeForm(R"([{"type": "number", "id": "a", "label": "Field"}])");
        form->showNonBlocking();
        replaceText(control(form), "2 kg");
        // Too late: the user is about to correct it.
        form->setFieldValue("a", 1);
        button(form, "确定")->click();
        // The form stays open, so the 1 set above hasn't taken the place of the typed text; with a
        // number in the field OK would have closed it.
        QVERIFY(form->panel().isVisible());
        QCOMPARE(alerts.lastMessage(), "「Field」需要填写数字。");
        replaceText(control(form), "2");
        button(form, "确定")->click();
        QVERIFY(!form->panel().isVisible());
    }

    // Each row is one way to end a form and the event that has to come of it. Whatever isn't a
    // confirmation counts as cancelling, also when the program itself closes the form.
    void endsInOneWay_data()
    {
        QTest::addColumn<Act>("end");
        QTest::addColumn<QString>("event");

        const auto click = [](const char* title) {
            return Act([title](const Form& form) { button(form, title)->click(); });
        };
        // The focus widget is looked up when the act runs, as the form isn't made yet when the
        // table is.
        const auto press = [](Qt::Key key) {
            return Act(
                [key](const Form& form) { QTest::keyClick(form->panel().focusWidget(), key); });
        };
        QTest::newRow("OK") << click("确定") << "submit x";
        QTest::newRow("Return") << press(Qt::Key_Return) << "submit x";
        QTest::newRow("Cancel") << click("取消") << "cancel";
        QTest::newRow("Escape") << press(Qt::Key_Escape) << "cancel";
        QTest::newRow("title bar")
            << Act([](const Form& form) { form->panel().close(); }) << "cancel";
        QTest::newRow("program") << Act([](const Form& form) { form->close(); }) << "cancel";
    }

    void endsInOneWay()
    {
        QFETCH(Act, end);
        QFETCH(QString, event);
        QWidget parent;
        parent.show();
        const auto form
            = makeForm(R"([{"type": "text", "id": "a", "label": "Field", "default": "x"}])");
        QStringList events;
        // Gets the form that was shown, and only once its window is visible.
        const auto onLoad = [&](FormDialogController& loaded) {
            events << "load";
            QCOMPARE(&loaded, form.get());
            QVERIFY(loaded.panel().isVisible());
        };
        const auto onSubmit = [&](const Value::Dictionary& values) {
            events << "submit " + values.value("a").text().value_or("nothing");
        };
        const auto onCancel = [&] { events << "cancel"; };

        // A form that had been confirmed before doesn't hand out its old values.
        for (const auto isSheet : { false, true }) {
            // The same form is shown four times: as a window and as a sheet, and each time first
            // confirmed and then ended in the way of this row. So a cancelled round always follows
            // one that had submitted values.
            for (const auto& [act, expected] :
                { std::pair(
                      Act([](const Form& f) { button(f, "确定")->click(); }), QString("submit x")),
                    std::pair(end, event) }) {
                events.clear();
                if (isSheet)
                    form->beginSheet(parent, onLoad, onSubmit, onCancel);
                else
                    form->showNonBlocking(onLoad, onSubmit, onCancel);
                // The load callback must not run within the call that shows the form, but later
                // from the event loop.
                QVERIFY(events.isEmpty());
                QTRY_COMPARE(events, QStringList { "load" });
                QVERIFY(QTest::qWaitForWindowActive(&form->panel(), patience));
                act(form);
                QVERIFY(!form->panel().isVisible());
                // Exactly one event may follow the loading. Closing the window after OK, for
                // instance, must not report a cancellation on top.
                QCOMPARE(events, QStringList({ "load", expected }));
            }
        }

        // runModal() returns only when the form has ended, so the act is queued beforehand and
        // runs while it waits.
        MainQueue::post([&] {
            QVERIFY(QTest::qWaitForWindowActive(&form->panel(), patience));
            end(form);
        });
        // Here the outcome is the return value: there are values after a confirmation and none
        // after cancelling.
        QCOMPARE(form->runModal().has_value(), event != "cancel");
    }

    // Walks through the form with Tab, starting from the field that has the focus at first, and
    // notes the name of each stop.
    void keyboardReachesEverything()
    {
        const auto form = makeForm(everyField);
        form->showNonBlocking();
        QVERIFY(QTest::qWaitForWindowActive(&form->panel(), patience));

        QStringList visited;
        do {
            auto* widget = form->panel().focusWidget();
            const auto* pushButton = qobject_cast<QPushButton*>(widget);
            visited << (pushButton ? pushButton->text() : widget->accessibleName());
            // The form has to scroll along, or the user would type into something that can't be
            // seen.
            QVERIFY2(isInSight(form, *widget), qPrintable(visited.last()));
            QTest::keyClick(widget, Qt::Key_Tab);
        } while (form->panel().focusWidget()->accessibleName() != "text" && visited.size() < 40);
        // The walk ended back at the first field; the limit of 40 steps keeps it from going on for
        // ever if the focus never gets there.
        const auto browse = localized("浏览...");
        // Label and separator aren't stops, the file and folder fields are two each, and the
        // buttons come last. The names are joined so that a failure shows the whole walk and not
        // just the first difference.
        QCOMPARE(visited.join(' '),
            QStringList({ "text", "secure", "number", "select", "checkbox", "textarea", "password",
                            "slider", "stepper", "file", browse, "folder", browse, "color", "date",
                            "dropzone", localized("取消"), localized("确定") })
                .join(' '));
    }

    void whatGetsTheKeysIsInSight()
    {
        const auto form = makeForm(everyField);
        form->showNonBlocking();
        QVERIFY(QTest::qWaitForWindowActive(&form->panel(), patience));
        auto* scrollBar = form->panel().findChild<QScrollArea*>()->verticalScrollBar();
        // Puts the first field out of sight, so that Tab from the last button has to bring it
        // back.
        scrollBar->setValue(scrollBar->maximum());
        button(form, "确定")->setFocus();
        QTest::keyClick(button(form, "确定"), Qt::Key_Tab);
        QVERIFY(control(form, "text")->hasFocus());
        QVERIFY(isInSight(form, *control(form, "text")));

        button(form, "取消")->setFocus();
        // The other way round: going back from the first button leads to the last field, which is
        // now below the visible part.
        QTest::keyClick(button(form, "取消"), Qt::Key_Backtab);
        QVERIFY(control(form, "dropzone")->hasFocus());
        QVERIFY(isInSight(form, *control(form, "dropzone")));

        replaceText(control(form, "number"), "five");
        scrollBar->setValue(scrollBar->maximum());
        // Makes sure that the field is really out of sight, as the checks after the alert would
        // prove nothing otherwise.
        QVERIFY(!isInSight(form, *control(form, "number")));
        ScriptedAlerts alerts;
        alerts.answerNext("确定");
        // "five" is no number, so the form stays open, and after the alert the field at fault gets
        // the focus and is scrolled to.
        button(form, "确定")->click();
        QVERIFY(control(form, "number")->hasFocus());
        QVERIFY(isInSight(form, *control(form, "number")));

        // Not what the pointer is on.
        scrollBar->setValue(scrollBar->maximum());
        // A click gives the focus as well, but then the form must not move away under the pointer.
        control(form, "text")->setFocus(Qt::MouseFocusReason);
        QCOMPARE(scrollBar->value(), scrollBar->maximum());
        // Nor when a field that has them already has loaded.
        form->setFieldLoading("text", true);
        scrollBar->setValue(scrollBar->maximum());
        // The field had the focus before it loaded and gets it back, yet the form stays where the
        // user has scrolled it.
        form->setFieldLoading("text", false);
        QVERIFY(control(form, "text")->hasFocus());
        QCOMPARE(scrollBar->value(), scrollBar->maximum());
        // Nor when they wait for one that is disabled for a moment.
        setEnabledKeepingKeys(*control(form, "text"), false);
        scrollBar->setValue(scrollBar->maximum());
        // The same for a widget that is disabled and enabled again directly, without the form's
        // own methods.
        setEnabledKeepingKeys(*control(form, "text"), true);
        QVERIFY(control(form, "text")->hasFocus());
        QCOMPARE(scrollBar->value(), scrollBar->maximum());
    }

    void screenReadersHearWhatStandsInAField()
    {
        const auto form = makeForm(R"([
            {"type": "text", "id": "name", "label": "Name", "default": "Map"},
            {"type": "stepper", "id": "copies", "label": "Copies", "max": 20, "default": 12}
        ])");
        auto* field = control<QLineEdit>(form, "Name");
        // Set on the widget itself, to tell the hint apart from the text in what a screen reader
        // gets.
        field->setPlaceholderText("Anything");
        auto* name = QAccessible::queryAccessibleInterface(field);
        int start = -1;
        int end = -1;
        // Asks for the stretch of text around offset 0; its bounds come back in start and end and
        // have to enclose the whole of "Map".
        name->textInterface()->attributes(0, &start, &end);
        QCOMPARE(name->textInterface()->text(start, end), "Map");
        // The hint is read out only while the field is empty, as a sighted user sees it only then.
        // With a text in it the description stays empty.
        QCOMPARE(name->text(QAccessible::Description), "");
        field->clear();
        QCOMPARE(name->text(QAccessible::Description), "Anything");

        auto* copies = control(form, "Copies");
        QTest::keyClick(copies, Qt::Key_Up);
        auto* counter = QAccessible::queryAccessibleInterface(copies);
        QCOMPARE(counter->role(), QAccessible::SpinBox);
        // 12 and one step up make 13; the number has to reach the screen reader as a value and not
        // only as text.
        QCOMPARE(counter->valueInterface()->currentValue(), 13.0);
    }

    void dropZonesGrowWithTheirHint()
    {
        const auto fields = R"([{"type": "dropzone", "id": "a", "label": "Field", "height": 70,
            "placeholder": "%1"}])";
        const auto heightWith = [&](const QString& hint) {
            // The form is a temporary that lives until the end of this statement, so the height
            // has to be read right here.
            return control(makeForm(QString(fields).arg(hint).toUtf8()))->height();
        };
        QCOMPARE(heightWith("Photos"), 70);
        // The long hint has 50 times 11, that is 550 characters, so it needs several lines and
        // more than the 70 pixels asked for.
        QVERIFY(heightWith(QString("All photos ").repeated(50)) > 100);
    }

    void slidersShowTheirNumber()
    {
        const auto form = makeForm(
            R"([{"type": "slider", "id": "size", "label": "Size", "max": 2000, "default": 850.5}])");
        form->showNonBlocking();
        QVERIFY(QTest::qWaitForWindowActive(&form->panel(), patience));
        auto* size = control(form, "Size");
        // Asks for the tool tip directly, as if the pointer rested on the slider.
        QHelpEvent pointing(QEvent::ToolTip, {}, {});
        QApplication::sendEvent(size, &pointing);
        QCOMPARE(QToolTip::text(), QLocale().toString(850.5));
        size->setFocus();
        QTest::keyClick(size, Qt::Key_End);
        // The number has to follow the slider while it moves, without being asked for again.
        QCOMPARE(QToolTip::text(), "2000");
    }

    void wheelScrollsTheForm()
    {
        const auto form = makeForm(everyField);
        form->showNonBlocking();
        QVERIFY(QTest::qWaitForWindowActive(&form->panel(), patience));
        const auto before = form->collectValues();
        // These controls would take a turn of the wheel as a change of their value if they had it
        // for themselves.
        for (const auto* name : { "select", "slider", "date" }) {
            auto* widget = control(form, name);
            QWheelEvent wheel(QPointF(5, 5), widget->mapToGlobal(QPointF(5, 5)), {}, { 0, -120 },
                Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase, false);
            // Only then it goes on to what lies around the control.
            QSpontaneKeyEvent::setSpontaneous(&wheel);
            // Delivered through notify(), because sendEvent() would mark the event as not
            // spontaneous again.
            qApp->notify(widget, &wheel);
        }
        // No value has changed, while the form itself has scrolled.
        QCOMPARE(form->collectValues(), before);
        QVERIFY(form->panel().findChild<QScrollArea*>()->verticalScrollBar()->value() > 0);
    }

    void openFormChanges()
    {
        const auto form = makeForm(R"([
            {"type": "select", "id": "list", "label": "Field", "options": ["a", "b"], "default": "b", "loading": true},
            {"type": "checkbox", "id": "box", "label": "box", "loading": true},
            {"type": "text", "id": "twice", "label": "first", "default": "1"},
            {"type": "text", "id": "twice", "label": "second", "default": "2"}])");
        form->showNonBlocking();
        QVERIFY(QTest::qWaitForWindowActive(&form->panel(), patience));
        auto* ok = button(form, "确定");
        // OK waits while the list is still loading, and Return must not get round that.
        QVERIFY(!ok->isEnabled());
        QTest::keyClick(form->panel().focusWidget(), Qt::Key_Return);
        QVERIFY(form->panel().isVisible());

        // A plugin's own thread fills the list; the chosen title stays when it is still there.
        std::thread([form] { form->setFieldOptions("list", { "c", "b", "a" }); }).join();
        // The call came from another thread, so its effect may arrive later through the event
        // loop. New options also end the loading of the list.
        QTRY_VERIFY(ok->isEnabled());
        // "b" was the default and is among the new options too, so it stays chosen although its
        // place has changed.
        QCOMPARE(form->collectValues().value("list"), Value("b"));
        // The last argument names the option to choose; without it "b" would be gone and something
        // else would have to be chosen.
        form->setFieldOptions("list", { "d", "e" }, "e");
        QCOMPARE(form->collectValues().value("list"), Value("e"));
        auto* list = control<QComboBox>(form, "Field");
        list->showPopup();
        // An open list isn't changed under the user's eyes: "d" stays first until the popup has
        // closed, and then the new options arrive.
        form->setFieldOptions("list", { "f", "e" });
        QCOMPARE(list->itemText(0), "d");
        list->hidePopup();
        QTRY_COMPARE(list->itemText(0), "f");
        // Options that are no list and a value that is no option are both passed over, so "e"
        // stays.
        form->updateField(
            "list", Value::dictionary({ { "options", "no list" }, { "value", "unknown" } }));
        QCOMPARE(form->collectValues().value("list"), Value("e"));

        // What the user types while a field loads doesn't land in the next one.
        auto* second = control<QLineEdit>(form, "second");
        second->setFocus();
        // Both fields have this id. The second loses the keys while it loads and gets them back
        // afterwards.
        form->setFieldLoading("twice", true);
        QTest::keyClicks(form->panel().focusWidget(), "lost");
        form->setFieldLoading("twice", false);
        QCOMPARE(form->panel().focusWidget(), second);
        // Where two fields share an id the later one gives the value, and none of the typed
        // letters have got into it.
        QCOMPARE(form->collectValues().value("twice"), Value("2"));

        const LogRecorder log;
        // Setting the value of an unknown field is passed over in silence, while enabling or
        // disabling one leaves a note in the log.
        form->setFieldValue("none", 1);
        QVERIFY(log.texts().isEmpty());
        form->setFieldEnabled("none", false);
        QVERIFY(log.contains("Field not found: none"));
    }

    void whatIsBeingChosenStaysInItsPlace()
    {
        const auto form = makeForm(
            R"([{"type": "select", "id": "id", "label": "Field", "options": ["a", "b"]}])");
        form->showNonBlocking();
        QVERIFY(QTest::qWaitForWindowActive(&form->panel(), patience));
        auto* list = control<QComboBox>(form);
        // Also what was chosen before.
        list->showPopup();
        // The options come with "c" as their choice while the user has the list open. The user
        // then confirms "a", and that has to win once the three options are in.
        form->setFieldOptions("id", { "a", "b", "c" }, "c");
        QTest::keyClick(list->view(), Qt::Key_Return);
        QTRY_COMPARE(list->count(), 3);
        QCOMPARE(form->collectValues(), onlyValue(R"("a")"));
        list->showPopup();
        // The old list a, b, c is still shown, so one step down from "a" leads to "b". In the new
        // one "b" is at index 0, so the choice has to be kept by its title and not by its index.
        form->setFieldOptions("id", { "b", "c" }, "c");
        QTest::keyClick(list->view(), Qt::Key_Down);
        QTest::keyClick(list->view(), Qt::Key_Return);
        QCOMPARE(form->collectValues(), onlyValue(R"("b")"));
        QTRY_COMPARE(list->itemText(0), "b");
        // Checked a second time, because the list has been filled anew since the first.
        QCOMPARE(form->collectValues(), onlyValue(R"("b")"));
    }

    void aChoiceThatHasGoneIsAskedForAgain()
    {
        ScriptedAlerts alerts;
        alerts.answerNext("确定");
        const auto form = makeForm(
            R"([{"type": "select", "id": "id", "label": "Field", "options": ["a", "b"]}])");
        form->showNonBlocking();
        // The user hasn't chosen yet, so "a" may be replaced by the first of the new options
        // without asking.
        form->setFieldOptions("id", { "c", "b" });
        QCOMPARE(form->collectValues(), onlyValue(R"("c")"));
        auto* list = control<QComboBox>(form);
        // Now the user chooses "b", and from here on the choice is the user's.
        QTest::keyClick(list, Qt::Key_Down);
        // None of the three lists has "b", and one is empty. The proposed "a" must not slip in for
        // what the user chose, so the field has no choice until the user makes one.
        for (const auto& options : { QStringList { "a", "d" }, {}, { "a", "e" } })
            form->setFieldOptions("id", options, "a");
        button(form, "确定")->click();
        QVERIFY(form->panel().isVisible());
        QCOMPARE(alerts.lastMessage(), "「Field」需要重新选择。");
        list->showPopup();
        // Nothing is chosen, so one step down reaches the first option, "a".
        QTest::keyClick(list->view(), Qt::Key_Down);
        QTest::keyClick(list->view(), Qt::Key_Return);
        button(form, "确定")->click();
        QCOMPARE(form->collectValues(), onlyValue(R"("a")"));
        QVERIFY(!form->panel().isVisible());
    }

    void theDefaultWaitsForTheOptions()
    {
        const auto form = makeForm(
            R"([{"type": "select", "id": "id", "label": "Field", "default": "b", "loading": true}])");
        // An empty list must not use up the default; it waits until options arrive that have a
        // "b", and then wins over the first one.
        form->setFieldOptions("id", {});
        form->setFieldOptions("id", { "a", "b" });
        QCOMPARE(form->collectValues(), onlyValue(R"("b")"));
    }

    // The logout has to be held up for a form without a title too.
    void whatIsFilledInHoldsUpALogout_data()
    {
        QTest::addColumn<QString>("title");
        QTest::newRow("with a title") << "Form";
        QTest::newRow("without one") << "";
    }
    void whatIsFilledInHoldsUpALogout()
    {
        QFETCH(const QString, title);
        // Stands in for the desktop's session and has to be there before anything is filled in.
        const GnomeSession session;
        auto form = makeForm(R"([{"type": "text", "id": "id", "label": "Field"}])", title);
        form->showNonBlocking();
        QVERIFY(QTest::qWaitForWindowActive(&form->panel(), patience));
        replaceText(control(form), "x");
        // The request goes through the event loop, so it may take a moment to arrive.
        QTRY_VERIFY(session.prevented);
        // Becomes null when the panel is deleted, which may happen a little after the last
        // reference to the form has gone.
        const QPointer panel = &form->panel();
        form.reset();
        QTRY_VERIFY(!panel);
        // Work that it has begun holds it up next, without a gap.
        session.hearAll();
        // The form no longer exists at this point, yet the logout has to be held up still; it is
        // let go only when the remaining work is done.
        QVERIFY(session.prevented);
        QTRY_VERIFY(!session.prevented);
    }

    void keysWaitForTheFirstField()
    {
        const auto form
            = makeForm(R"([{"type": "text", "id": "id", "label": "Field", "loading": true}])");
        form->showNonBlocking();
        QVERIFY(QTest::qWaitForWindowActive(&form->panel(), patience));
        // The only field was loading when the form appeared, so it couldn't take the keys then. It
        // has to get them now.
        form->setFieldLoading("id", false);
        form->setFieldValue("id", "proposed");
        // The proposed text is selected, so the typing replaces it and isn't added to it.
        QTest::keyClicks(form->panel().focusWidget(), "typed");
        QCOMPARE(form->collectValues(), onlyValue(R"("typed")"));
    }

    void tabPassesFieldsThatLoad()
    {
        const auto form = makeForm(R"([{"type": "text", "id": "first", "label": "First"},
            {"type": "text", "id": "slow", "label": "Slow", "loading": true},
            {"type": "text", "id": "last", "label": "Last"}])");
        form->showNonBlocking();
        QVERIFY(QTest::qWaitForWindowActive(&form->panel(), patience));
        // "Slow" can't take keys while it loads, so a single Tab leads from "First" to "Last".
        QTest::keyClick(form->panel().focusWidget(), Qt::Key_Tab);
        QTest::keyClicks(form->panel().focusWidget(), "typed");
        QCOMPARE(form->collectValues()["last"], Value("typed"));
    }

    void whatIsTypedReplacesWhatWasFilledIn()
    {
        const auto form = makeForm(
            R"([{"type": "text", "id": "id", "label": "Field", "default": "proposed"}])");
        // The callback fills the field as a plugin would on loading, which the user hasn't touched
        // yet, so the "x" replaces the default.
        form->showNonBlocking([](FormDialogController& shown) { shown.setFieldValue("id", "x"); });
        QVERIFY(QTest::qWaitForWindowActive(&form->panel(), patience));
        QTRY_COMPARE(form->collectValues(), onlyValue(R"("x")"));
        // The "x" has to be selected as the default was, or the result would be a mixture of both
        // texts.
        QTest::keyClicks(form->panel().focusWidget(), "typed");
        QCOMPARE(form->collectValues(), onlyValue(R"("typed")"));
        // Too late, until the plugin has heard what was entered.
        form->setFieldValue("id", "y");
        QCOMPARE(form->collectValues(), onlyValue(R"("typed")"));
        // Return confirms the form, but the typed text stays protected even then.
        QTest::keyClick(form->panel().focusWidget(), Qt::Key_Return);
        form->setFieldValue("id", "y");
        QCOMPARE(form->collectValues(), onlyValue(R"("typed")"));
        // From here the plugin may change what was entered, for instance to put a mistake right.
        form->takeCorrections();
        form->setFieldValue("id", "corrected");
        QCOMPARE(form->collectValues(), onlyValue(R"("corrected")"));
        // What is entered stays again when the form is back.
        form->showNonBlocking();
        QVERIFY(QTest::qWaitForWindowActive(&form->panel(), patience));
        // Goes behind "corrected" and doesn't replace it: what was entered isn't selected when the
        // form comes back. Typing protects the field again, so the "z" below has no effect.
        QTest::keyClicks(control<QLineEdit>(form), " again");
        form->setFieldValue("id", "z");
        QCOMPARE(form->collectValues(), onlyValue(R"("corrected again")"));
    }

    void keysDoNotGoOnInTheNextField()
    {
        const auto form = makeForm(R"([{"type": "text", "id": "id", "label": "Field"},
            {"type": "text", "id": "next", "label": "Next", "default": "kept"}])");
        form->showNonBlocking();
        QVERIFY(QTest::qWaitForWindowActive(&form->panel(), patience));
        QTest::keyClicks(form->panel().focusWidget(), "one");
        // The field is disabled while it has the keys. What is typed meanwhile is dropped and must
        // not go to "Next".
        form->setFieldEnabled("id", false);
        QTest::keyClicks(form->panel().focusWidget(), "two");
        form->setFieldEnabled("id", true);
        // The field has the keys again with its cursor behind "one", so the result is "onethree"
        // with nothing of "two".
        QTest::keyClicks(form->panel().focusWidget(), "three");
        QCOMPARE(Json::text(form->collectValues()), R"({"id":"onethree","next":"kept"})");
    }

    /// A timer of the plugin may fill the field each second.
    void theCursorStaysWhenTheTextChanges()
    {
        const auto form
            = makeForm(R"([{"type": "text", "id": "id", "label": "Field", "default": "file 1"}])");
        form->showNonBlocking();
        QVERIFY(QTest::qWaitForWindowActive(&form->panel(), patience));
        // Puts the cursor at the start and drops the selection. After the text has changed it has
        // to be there still, so that "my " lands before "file 2".
        QTest::keyClick(control(form), Qt::Key_Home);
        form->setFieldValue("id", "file 2");
        QTest::keyClicks(control(form), "my ");
        QCOMPARE(form->collectValues(), onlyValue(R"("my file 2")"));
    }

    /// Chinese is composed in the field, before it is a part of the text.
    void aWordThatIsComposedStays()
    {
        const auto form = makeForm(R"([{"type": "text", "id": "id", "label": "Field"}])");
        form->showNonBlocking();
        QVERIFY(QTest::qWaitForWindowActive(&form->panel(), patience));
        // Begins a composition: the word is shown in the field but isn't part of its text yet.
        QInputMethodEvent begun("word", {});
        QCoreApplication::sendEvent(control(form), &begun);
        // Arrives in the middle of the composition and must be passed over, or it would disturb
        // the word that is being written.
        form->setFieldValue("id", "late");
        QInputMethodEvent chosen;
        chosen.setCommitString("word");
        QCoreApplication::sendEvent(control(form), &chosen);
        QCOMPARE(form->collectValues(), onlyValue(R"("word")"));
    }

    /// What is typed changes the choice of a list.
    void theFieldThatHasTheKeysIsMarked()
    {
        const auto form = makeForm(
            R"([{"type": "select", "id": "id", "label": "Field", "options": ["Anna", "Dora"]}])");
        form->showNonBlocking();
        QVERIFY(QTest::qWaitForWindowActive(&form->panel(), patience));
        auto* list = control(form);
        QVERIFY(list->hasFocus());
        // Compares pictures, since what counts is that the user can see which field has the focus,
        // however the style draws it.
        const auto marked = list->grab().toImage();
        list->clearFocus();
        QVERIFY(list->grab().toImage() != marked);
    }

    void returnPressesOkWithoutFieldsToo()
    {
        const auto form = makeForm(R"([{"type": "label", "text": "Ready?"}])");
        auto& panel = form->panel();
        // The panel is shown directly and activated afterwards, without showNonBlocking(), so OK
        // has to have the focus without any help from that method.
        panel.setAttribute(Qt::WA_ShowWithoutActivating);
        panel.show();
        panel.activateWindow();
        QVERIFY(QTest::qWaitForWindowActive(&panel, patience));
        QCOMPARE(panel.focusWidget(), button(form, "确定"));
    }

    void skippedFieldsStaySecret()
    {
        const LogRecorder log;
        // The first field has no type, the second an unknown one and the third no label, so all
        // three are skipped. The last one shows that "key" may stand for "id".
        const auto form = makeForm(R"([{"id": "a", "label": "b", "default": "secret"},
            {"type": "nonsense", "id": "a", "label": "b"}, {"type": "text", "id": "a"},
            {"type": "checkbox", "key": "kept", "label": "c"}])");
        QCOMPARE(form->collectValues(), Value::Dictionary({ { "kept", false } }));
        // The log names the keys of the skipped field and not their values, since a default may be
        // a password.
        QVERIFY(log.contains("Skipping field without type: default, id, label"));
        QVERIFY(log.contains("Unknown field type: nonsense"));
        QVERIFY(!log.contains("secret"));
    }

    void longTextsWrap()
    {
        // 60 times 7, that is 420 characters, with signs that could pass for a mnemonic or for
        // markup.
        const QString text = QString("R&D <b>").repeated(60);
        const auto form = std::make_shared<FormDialogController>("[*]",
            Value::List {
                Value::dictionary({ { "type", "checkbox" }, { "id", "a" }, { "label", text } }),
                Value::dictionary({ { "type", "select" }, { "id", "b" }, { "label", "b" },
                    { "options", QStringList { text } } }) },
            300);
        // The width asked for is kept, so the long label has to wrap and make the form higher
        // instead of wider.
        QCOMPARE(form->panel().width(), 300);
        QVERIFY(form->panel().height() > 200);
    }

    void openListTellsLongTitlesApart()
    {
        // The titles differ only in the number in their middle, with the same run of letters on
        // both sides, so one that is cut short at an end or shown in part may look like the other.
        const auto title = [](int number, int length) {
            const QString words(length, 'x');
            return QString("%1 %2 %1").arg(words).arg(number);
        };
        // The short titles have 43 characters and the long ones 403, against a form that is 240
        // wide.
        for (const int length : { 20, 200 }) {
            const auto form = std::make_shared<FormDialogController>("Form",
                Value::List {
                    Value::dictionary({ { "type", "select" }, { "id", "a" }, { "label", "Field" },
                        { "options", QStringList { title(1, length), title(2, length) } } }) },
                240);
            form->panel().show();
            auto* list = control<QComboBox>(form);
            list->showPopup();
            const auto* view = list->view();
            const bool isWhole = view->viewport()->width() >= view->sizeHintForColumn(0);
            const auto toolTip = list->itemData(1, Qt::ToolTipRole).toString();
            // Either the open list is wide enough for its widest row, or the tool tip of the entry
            // gives the full title.
            QVERIFY(isWhole || toolTip.contains(title(2, length)));
            list->hidePopup();
        }
    }
};

QTEST_MAIN(FormDialogTest)
#include "FormDialogTest.moc"
