/*
 * Checks the questions that Alert puts to the user, on real windows with simulated keys, clicks
 * and input method events. An alert is asked in two ways: ask() without arguments returns only
 * once it is answered, so the test first posts to MainQueue what the user will do; ask() with an
 * owner or nullptr returns at once, and the test then finds the window with openAlert(). Answers
 * are indexes into the list of buttons. Several tests turn on Alert::unreadTime, the span in which
 * a new window doesn't yet take keys and clicks as answers.
 */
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Look/ReadableText.h"
#include "Platform/Desktop/Windows/StrayClicks.h"
#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/Substitute.h"
#include "Tests/Support/UserActs.h"

#include <mutex>
#include <QAccessible>
#include <QApplication>
#include <QDialog>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QScrollBar>
#include <QTest>
#include <QTextBlock>
#include <QTextEdit>
#include <QTextLayout>
#include <QVBoxLayout>
#include <QWindow>

using namespace std::chrono_literals;
using namespace UserActs;

class AlertTest : public QObject {
    Q_OBJECT

    const Substitute<AlertPresenter> m_realWindows { AlertPresenter::real() };

    /// Once it could have been read, that ends the question.
    static void pressReturn(const QDialog& alert)
    {
        const auto isClosed = [&] {
            // The press is part of the condition, so QTRY_VERIFY presses again at each try until
            // the alert is hidden. A single press might come too early, while the question doesn't
            // take Return as an answer yet.
            QTest::keyClick(alert.focusWidget(), Qt::Key_Return);
            return !alert.isVisible();
        };
        QTRY_VERIFY(isClosed());
    }

    /// A click so many milliseconds after the last one.
    static void clickAfter(int pause, const QWidget& window)
    {
        static std::once_flag isFollowed;
        std::call_once(isFollowed, StrayClicks::ignoreRepeated);
        // The clock is made up and shared by all calls in the process, so a pause of 5000 costs no
        // waiting. It only goes forward: a first click with that pause is stamped 105000, and one
        // 150 later 105150.
        static quint64 time = 100000;
        time += pause;
        // A child without a layout starts at the top left corner of its parent, so this point hits
        // whichever button is shown there.
        constexpr QPointF place(10, 10);
        for (const auto type : { QEvent::MouseButtonPress, QEvent::MouseButtonRelease }) {
            // Qt counts the button as held during the press but no longer during the release.
            QMouseEvent event(type, place, place, place, Qt::LeftButton,
                type == QEvent::MouseButtonPress ? Qt::LeftButton : Qt::NoButton, {});
            event.setTimestamp(time);
            // Sent to the window's handle, the event lets Qt find the widget under the point, as
            // with a real click. The window must have been shown before, or it has no handle.
            QCoreApplication::sendEvent(window.windowHandle(), &event);
        }
    }

private Q_SLOTS:
    // The answer is the index that Escape and closing must give; -1 marks an alert that has to
    // stay open. The named button comes first, then a cancel button, then the only one there is.
    // With 保留 and 替换 none of these applies, so the alert can't be dismissed.
    void escapeAndClose_data()
    {
        QTest::addColumn<QStringList>("buttons");
        QTest::addColumn<std::optional<int>>("named");
        QTest::addColumn<int>("answer");
        constexpr std::optional<int> none;
        QTest::newRow("cancel in Chinese") << QStringList { "删除", "取消", "全部" } << none << 1;
        QTest::newRow("cancel in English") << QStringList { "Delete", "Cancel" } << none << 1;
        QTest::newRow("only button") << QStringList { "继续" } << none << 0;
        QTest::newRow("no button given") << QStringList() << none << 0;
        QTest::newRow("several without cancel") << QStringList { "保留", "替换" } << none << -1;
        QTest::newRow("named") << QStringList { "保留", "替换" } << std::optional(0) << 0;
    }
    void escapeAndClose()
    {
        QFETCH(QStringList, buttons);
        QFETCH(std::optional<int>, named);
        QFETCH(int, answer);
        for (const bool escape : { true, false }) {
            bool isStillOpen = false;
            // Posted before ask(), which blocks. The lambda runs inside it, so the locals that it
            // refers to are still alive.
            MainQueue::post([&] {
                auto* alert = openAlert("?");
                if (escape)
                    QTest::keyClick(alert, Qt::Key_Escape);
                else
                    alert->close();
                isStillOpen = alert->isVisible();
                // An alert that stays open must still be answered, or ask() would never return.
                // Only the row with -1 should get here, and its list isn't empty.
                if (isStillOpen)
                    press(*alert, buttons.last());
            });
            const Alert alert { .message = "?", .buttons = buttons, .dismissingButton = named };
            const int given = alert.ask();
            QCOMPARE(isStillOpen, answer < 0);
            // For -1 the last button was pressed, which gives 1 with two buttons.
            QCOMPARE(given, answer < 0 ? int(buttons.size()) - 1 : answer);
        }
    }

    // Lengths count UTF-16 units without the added sign: the last case allows 5 and keeps the
    // letter (1), the thumb (2) and its skin tone (2).
    void shortenedTextsEndInAWholeCharacter()
    {
        const auto shortened = [](const char* text, qsizetype length) {
            return PlainText::shortened(QString::fromUtf8(text), length);
        };
        QCOMPARE(shortened("ab", 2), "ab");
        // The first three units end in a space, which is dropped before the sign.
        QCOMPARE(shortened("ab cd", 3), "ab…");
        // The thumb takes two units, so a cut after the second unit of the text would leave half
        // of it.
        QCOMPARE(shortened("a👍", 2), "a…");
        // Its skin tone is a sign of its own.
        QCOMPARE(shortened("a👍🏽b", 3), "a…");
        QCOMPARE(shortened("a👍🏽b", 5), "a👍🏽…");
    }

    void namesLeaveWhatFollowsThemAsItIs()
    {
        QCOMPARE(PlainText::name("Photos\n\n\nand dates\n"), "Photos and dates");
        // U+202E turns around the text after it. The isolate from U+2068 to U+2069 confines this
        // to the name, so a sentence around it keeps its order.
        QCOMPARE(PlainText::name("Photos \u202egpj"), "\u2068Photos \u202egpj\u2069");
        // The byte e9 alone isn't valid UTF-8, so a replacement character takes its place.
        QCOMPARE(PlainText::name(pathText("caf\xe9")), "caf\ufffd");
    }

    // The buttons are the same both times, but Return gives the first one, 0, in the usual case
    // and the cancel button, 1, when the alert warns of loss.
    void returnChangesNothingWhereSomethingWouldBeLost()
    {
        for (const bool warnsOfLoss : { false, true }) {
            MainQueue::post([] { pressReturn(*openAlert("?")); });
            const Alert alert {
                .message = "?",
                .buttons = { "删除", "取消", "全部" },
                .warnsOfLoss = warnsOfLoss,
            };
            QCOMPARE(alert.ask(), warnsOfLoss ? 1 : 0);
        }
    }

    void aKeyForAnotherWindowAnswersNothing()
    {
        for (const auto key : { Qt::Key_Return, Qt::Key_Space }) {
            // The Alert itself is a temporary that ends with this statement, while its window
            // stays open and is looked up separately.
            Alert { .message = "?", .buttons = { "允许", "拒绝" } }.ask(nullptr);
            auto* alert = openAlert("?");
            // The activation is sent by hand, so the test doesn't depend on when a real one
            // arrives.
            QEvent gotKeys(QEvent::WindowActivate);
            QApplication::sendEvent(alert, &gotKeys);
            QTest::keyClick(alert->focusWidget(), key);
            QVERIFY(openAlert("?"));
            // Whoever is writing may not notice for longer where it goes.
            QTest::qWait(2 * int(Alert::unreadTime.count()));
            // After the wait alone the key would count. The letter shows that the user is still
            // writing, so a Return or Space right behind it must not answer either.
            QTest::keyClick(alert->focusWidget(), 'a');
            QTest::keyClick(alert->focusWidget(), key);
            QVERIFY(openAlert("?"));
            press(*alert, "拒绝");
        }
    }

    // A Return before anything was typed may have been meant for another window and is ignored.
    // Typing into the field shows that the question was noticed, so the next Return counts without
    // waiting for unreadTime. It is pressed just once; QTRY_COMPARE only waits for the answer.
    void returnEndsAFieldThatWasFilledInAtOnce()
    {
        std::optional<int> answer;
        Alert { .message = "?", .accessory = [] { return new QLineEdit("png"); } }.ask(
            nullptr, [&](int button) { answer = button; });
        auto* field = openAlert("?")->findChild<QLineEdit*>();
        QTest::keyClick(field, Qt::Key_Return);
        QVERIFY(!answer);
        QTest::keyClicks(field, "gif");
        QTest::keyClick(field, Qt::Key_Return);
        QTRY_COMPARE(answer, std::optional(0));
    }

    /// The second one of a double click, say, that fell on the menu before.
    void aClickForAnotherWindowAnswersNothing()
    {
        std::optional<int> answer;
        Alert { .message = "?", .buttons = { "删除" } }.ask(
            nullptr, [&](int button) { answer = button; });
        auto* alert = openAlert("?");
        QVERIFY(QTest::qWaitForWindowExposed(alert));
        const auto* button = alert->findChild<QPushButton*>();
        // The click goes to the window and not to the button, so its place must be in the window's
        // coordinates.
        const auto place = button->mapTo(alert, button->rect().center());
        const auto click
            = [&] { QTest::mouseClick(alert->windowHandle(), Qt::LeftButton, {}, place); };
        click();
        QVERIFY(!answer);
        // The same click at the same place counts after this, so it was only the time that made
        // the first one fail.
        QTest::qWait(2 * int(Alert::unreadTime.count()));
        click();
        QTRY_COMPARE(answer, std::optional(0));
    }

    // Unlike buttons, fields take clicks right after the window opens, since these only move the
    // focus and answer nothing.
    void aFieldGetsTheKeysAtOnce()
    {
        Alert {
            .message = "?",
            .accessory =
                [] {
                    // The layout makes both fields children of this widget, which is how
                    // findChild() reaches them below.
                    auto* fields = new QWidget;
                    auto* layout = new QVBoxLayout(fields);
                    layout->addWidget(new QLineEdit);
                    layout->addWidget(new QPlainTextEdit);
                    return fields;
                }
        }.ask(nullptr);
        auto* alert = openAlert("?");
        QVERIFY(QTest::qWaitForWindowExposed(alert));
        // Both are clicked in turn, so at least one click has to move the focus, whichever field
        // had it at first. The casts give the list a single type.
        for (auto* field : { static_cast<QWidget*>(alert->findChild<QPlainTextEdit*>()),
                 static_cast<QWidget*>(alert->findChild<QLineEdit*>()) }) {
            const auto place = field->mapTo(alert, field->rect().center());
            QTest::mouseClick(alert->windowHandle(), Qt::LeftButton, {}, place);
            QCOMPARE(alert->focusWidget(), field);
        }
        alert->reject();
    }

    // The first click presses Allow, and then the second button lies under the pointer, in the
    // window behind or in the same one. A click 150 later is ignored if the window or the text
    // differs, but counts if both are the same. In the last row clicks follow 300 and 600 after
    // the first, and at least one of them must count: ignored clicks may not prolong the ban
    // without end.
    void aDoubleClickPressesOneButton_data()
    {
        QTest::addColumn<QString>("next");
        QTest::addColumn<bool>("isBehind");
        QTest::addColumn<QList<int>>("pauses");
        QTest::addColumn<bool>("isPressed");
        QTest::newRow("the question behind") << "Allow" << true << QList { 150 } << false;
        QTest::newRow("what took its place") << "Disable" << false << QList { 150 } << false;
        QTest::newRow("the same, made anew") << "Allow" << false << QList { 150 } << true;
        QTest::newRow("two clicks") << "Disable" << true << QList { 5000 } << true;
        QTest::newRow("going on") << "Allow" << true << QList { 300, 300 } << true;
    }
    void aDoubleClickPressesOneButton()
    {
        QFETCH(QString, next);
        QFETCH(bool, isBehind);
        QFETCH(QList<int>, pauses);
        // The windows are declared before the buttons, so the buttons are destroyed first and
        // leave their parents. Otherwise a window would delete children that live on the stack.
        QWidget front;
        QWidget behind;
        QPushButton first("Allow", &front);
        QPushButton second(next, isBehind ? &behind : &front);
        // In the same window both buttons lie on the same spot, so the second stays hidden until
        // the first is gone. Being hidden explicitly, it isn't shown along with its window either.
        second.setVisible(isBehind);
        bool isPressed = false;
        connect(&first, &QPushButton::clicked, &second, [&] {
            first.hide();
            second.show();
        });
        connect(&second, &QPushButton::clicked, &first, [&] { isPressed = true; });
        behind.show();
        front.show();

        // The clock runs on from the row before, and 5000 keep this click apart from the clicks of
        // that row.
        clickAfter(5000, front);
        QVERIFY(first.isHidden());
        for (const int pause : pauses)
            clickAfter(pause, *second.window());
        QTEST(isPressed, "isPressed");
    }

    void aDoubleClickOpensOneWindowOfAnotherProgram()
    {
        QWidget window;
        QPushButton button("Show in File Manager", &window);
        // The button stays where it is with the same text, which alone would let a quick click
        // through, as in the row "the same, made anew". After pressOnce() it doesn't: of clicks at
        // 5000, 5150 and 10150 the first and the last count.
        StrayClicks::pressOnce(button);
        int count = 0;
        connect(&button, &QPushButton::clicked, &window, [&] { ++count; });
        window.show();
        for (const int pause : { 5000, 150, 5000 })
            clickAfter(pause, window);
        QCOMPARE(count, 2);
    }

    void firstButtonIsTheDefaultAndTextsStayPlain()
    {
        const QString message = "<b>rm</b> & co";
        // Seven characters 2000 times make 14000 without a space. The line has to be broken
        // inside, and the alert must scroll it instead of growing past 600.
        const QString longText = QString("没有空格的路径").repeated(2000);
        QString typed;
        int buttonHeight = 0;
        MainQueue::post([&] {
            auto* alert = openAlert(message);
            QVERIFY(alert);
            // The second text view holds the detail.
            QCOMPARE(alert->findChildren<QTextEdit*>()[1]->toPlainText(), longText);
            QVERIFY(alert->height() < 600);
            auto* field = alert->findChild<QLineEdit*>();
            QTest::keyClicks(field, "abc");
            // Copied while the alert is open, since its widgets may be gone when ask() returns.
            typed = field->text();
            buttonHeight = alert->findChild<QPushButton*>()->height();
            pressReturn(*alert);
        });
        const Alert alert {
            .message = message,
            .detail = longText,
            .buttons = { "好", "取消" },
            .accessory = [] { return new QLineEdit; },
        };
        QCOMPARE(alert.ask(), 0);
        QCOMPARE(typed, "abc");
        QVERIFY(buttonHeight > 0);
    }

    // The first label has 1000 letters, so the alert must limit the width of its buttons. Down
    // leads to the second button only if the first one has the focus on opening.
    void manyAndLongButtonsStayOnTheScreen()
    {
        MainQueue::post([] {
            auto* alert = openAlert("?");
            QVERIFY(alert->width() < 640);
            // The first one is the default.
            QTest::keyClick(alert->focusWidget(), Qt::Key_Down);
            QCOMPARE(qobject_cast<QPushButton*>(alert->focusWidget())->text(), "2");
            QVERIFY(press(*alert, "2"));
        });
        const Alert alert { .message = "?", .buttons = { QString(1000, 'a'), "2", "3" } };
        QCOMPARE(alert.ask(), 1);
    }

    void aHugeLineIsCutAndWholeInTheLog()
    {
        // 14 characters 15000 times make a single line of 210000, which would be slow to lay out.
        // The window gets the beginning and a closing sign, while the log keeps the whole.
        const auto text = QString("\"key\":\"value\",").repeated(15000);
        const LogRecorder log;
        QElapsedTimer time;
        time.start();
        const auto alert = Alert { .message = "huge", .detail = text };
        alert.ask(nullptr);
        // Copied before the press below closes the alert.
        const auto shown = openAlert("huge")->findChildren<QTextEdit*>()[1]->toPlainText();
        // This is the button of an alert that was given none.
        press(*openAlert("huge"), "好");
        QVERIFY(shown.endsWith(u'…') && text.startsWith(shown.chopped(1)));
        QVERIFY(log.contains(text));
        QVERIFY2(time.elapsed() < 2000, qPrintable(QString::number(time.elapsed())));
    }

    void isReadAloud()
    {
        const QString message = "Remove?", detail = "It can't be undone.";
        Alert {
            .message = message,
            .detail = detail,
            .accessory = [] { return new QLineEdit; },
        }
            .ask(nullptr);
        auto* alert = openAlert(message);
        const auto* interface = QAccessible::queryAccessibleInterface(alert);
        // Message and detail are joined, so a screen reader can tell the whole question from the
        // window alone.
        QCOMPARE(interface->text(QAccessible::Description), message + '\n' + detail);
        const auto* field = QAccessible::queryAccessibleInterface(alert->findChild<QLineEdit*>());
        // The field has no label of its own and takes the question as its name.
        QCOMPARE(field->text(QAccessible::Name), message);
        alert->close();
    }

    void inputMethodsChangeNoWarning()
    {
        QPlainTextEdit text("Warning");
        makeReadable(text);
        // Words from an input method come as events of their own and not as keys, so refusing keys
        // wouldn't be enough.
        QInputMethodEvent word;
        word.setCommitString("word");
        QCoreApplication::sendEvent(&text, &word);
        QCOMPARE(text.toPlainText(), "Warning");
        // The widget fills in the query. With ImEnabled false, input methods aren't invited in the
        // first place.
        QInputMethodQueryEvent query(Qt::ImEnabled);
        QCoreApplication::sendEvent(&text, &query);
        QVERIFY(!query.value(Qt::ImEnabled).toBool());
    }

    /// The text cursor would stand beside it like one more character.
    void aShortTextShowsNothingButItself()
    {
        const auto makeText = [] {
            auto* text = new QPlainTextEdit("3");
            makeReadable(*text);
            return text;
        };
        Alert { .message = "Lines", .accessory = makeText }.ask(nullptr);
        auto* alert = openAlert("Lines");
        auto* text = alert->findChild<QPlainTextEdit*>();
        // The focus may come only after the window is activated. Without it no text cursor would
        // be drawn anyway, and the comparison would prove nothing.
        QTRY_VERIFY(text->hasFocus());
        const auto picture = [&](qreal scale) {
            // The image is as large as the widget in pixels, and the ratio lets the widget paint
            // in its own units. It is filled first because a new QImage is uninitialised, which
            // would spoil the comparison.
            QImage shown(text->size() * scale, QImage::Format_RGB32);
            shown.setDevicePixelRatio(scale);
            shown.fill(Qt::white);
            text->viewport()->render(&shown);
            return shown;
        };
        // At 1.25 edges fall between pixels, where a cursor could leave a trace that 1.0 doesn't
        // show.
        for (const auto scale : { 1.0, 1.25 }) {
            const auto opened = picture(scale);
            text->clearFocus();
            QCOMPARE(opened, picture(scale));
            // The next round and the keys below need the focus again.
            text->setFocus();
        }
        const auto unused = picture(1);
        // Alt and Tab lead to another window.
        QTest::keyClick(text, Qt::Key_Alt);
        QCOMPARE(picture(1), unused);
        QTest::keyClick(text, Qt::Key_Home);
        QVERIFY(picture(1) != unused);
        alert->close();
    }

    void theEndOfALongWarningIsInSight()
    {
        // The empty line at the end matters: what follows it gets a text view of its own, the last
        // one, and stays visible while the 60 lines above scroll.
        const auto reasons = QString("It may read all files.\n").repeated(60) + '\n';
        const QString lastWords = "Trust it?";
        Alert {
            .message = "?",
            .detail = reasons + lastWords,
            .style = Alert::Style::Warning,
            .buttons = { "是", "否" },
        }
            .ask(nullptr);
        auto* alert = openAlert("?");
        const auto texts = alert->findChildren<QTextEdit*>();
        QCOMPARE(texts.last()->toPlainText(), lastWords);
        // A maximum of 0 means that there is nothing to scroll to.
        QCOMPARE(texts.last()->verticalScrollBar()->maximum(), 0);
        // The rest can be scrolled without a wheel.
        for (int stop = 0; stop < 3 && alert->focusWidget() != texts[1]; ++stop)
            QTest::keyClick(alert->focusWidget(), Qt::Key_Tab);
        QCOMPARE(alert->focusWidget(), texts[1]);
        QTest::keyClick(texts[1], Qt::Key_PageDown);
        QVERIFY(texts[1]->verticalScrollBar()->value() > 0);
        press(*alert, "否");
    }

    // By default a paragraph takes its direction from its first letter with one, so a line that
    // begins with a Hebrew file name would move to the right. Only the last row, whose own words
    // are Hebrew, may do so.
    void namesDoNotTurnTheLinesAround_data()
    {
        QTest::addColumn<QString>("message");
        QTest::addColumn<QString>("detail");
        QTest::addColumn<bool>("isAtLeft");
        const QString name = "סבתא בחוף.mpg";
        QTest::newRow("sentence") << "“" + name + "” is being moved already."
                                  << "" << true;
        QTest::newRow("in Chinese") << "「" + name + "」已经在移动了。"
                                    << "" << true;
        QTest::newRow("list") << "?"
                              << "2 items:\n" + name + '\n' + name + " and more" << true;
        // The last name follows an empty line and so stands in a view of its own, without a Latin
        // letter beside it. It still has to keep to the left like the lines above.
        QTest::newRow("end of a long list")
            << "?"
            << "60 items:" + ('\n' + name).repeated(60) + "\n\n" + name << true;
        QTest::newRow("title") << name << "Done" << true;
        QTest::newRow("in Hebrew") << "נמחק"
                                   << "הקובץ “a.mpg” נמחק" << false;
    }
    void namesDoNotTurnTheLinesAround()
    {
        QFETCH(QString, message);
        QFETCH(QString, detail);
        QFETCH(bool, isAtLeft);
        Alert { .message = message, .detail = detail, .style = Alert::Style::Warning }.ask(nullptr);
        auto* alert = openAlert(message);
        for (const auto* view : alert->findChildren<QTextEdit*>()) {
            for (auto line = view->document()->begin(); line.isValid(); line = line.next()) {
                // The natural rectangle encloses just what is written, so its left edge is near 0
                // only for text that starts at the left.
                const auto place = line.layout()->lineAt(0).naturalTextRect();
                QVERIFY2((place.left() < 1) == isAtLeft, qPrintable(line.text()));
            }
        }
        press(*alert, "好");
    }

    void fewLinesAreSeenWhole()
    {
        const auto text = QString("some words ").repeated(20).trimmed();
        // This stays -1 if the lambda never gets to look, so the 0 at the end can't come about by
        // chance.
        int hidden = -1;
        MainQueue::post([&] {
            auto* alert = openAlert(text);
            hidden = 0;
            for (const auto* view : alert->findChildren<QTextEdit*>())
                hidden += view->verticalScrollBar()->maximum();
            press(*alert, "好");
        });
        Alert { .message = text, .detail = text }.ask();
        QCOMPARE(hidden, 0);
    }

    void blocksItsOwnerAloneAndGoesWithIt()
    {
        const auto makeWindow = [] {
            auto window = std::make_unique<QWidget>();
            new QPushButton("a button", window.get());
            window->show();
            return window;
        };
        const auto owner = makeWindow(), other = makeWindow();
        auto passing = makeWindow();
        QStringList answers;
        const auto ask = [&](QWidget* window, const QString& message) {
            // The message is copied because the answer comes after this lambda has returned. The
            // list is only referred to and has to live until then.
            Alert { .message = message, .buttons = { "是", "否" } }.ask(
                window, [&, message](int button) { answers << message + QString::number(button); });
        };
        ask(nullptr, "free");
        ask(owner.get(), "owned");
        ask(passing.get(), "dropped");
        QVERIFY(answers.isEmpty());
        const auto reacts = [](const QWidget& window) {
            int clicks = 0;
            auto* button = window.findChild<QPushButton*>();
            const auto connection
                = connect(button, &QPushButton::clicked, button, [&] { ++clicks; });
            QTest::mouseClick(
                window.windowHandle(), Qt::LeftButton, {}, button->geometry().center());
            // Otherwise the connection would outlast the counter, and the next click on this
            // button would write to a dead variable.
            disconnect(connection);
            return clicks == 1;
        };
        // The free alert is open as well but blocks nobody.
        QVERIFY(reacts(*other) && !reacts(*owner));

        // Deleting the owner takes its alert along without an answer, so the list below has no
        // entry for it.
        passing.reset();
        QVERIFY(!openAlert("dropped"));
        press(*openAlert("free"), "否");
        press(*openAlert("owned"), "是");
        QCOMPARE(answers, QStringList({ "free1", "owned0" }));
        QVERIFY(reacts(*owner));
        // The owner's widgets haven't become windows of their own.
        QVERIFY(!owner->findChild<QPushButton*>()->internalWinId());
    }

    void workersWaitAndAreAnsweredInAnyOrder()
    {
        const Answer<int> first, second;
        const auto ask = [](const QString& message, const Answer<int>& answer) {
            // The task runs on another thread after this lambda has returned, so it holds copies.
            // A copied Answer has to reach the one that is waited on below.
            GlobalQueue::post([=] {
                answer.give(Alert { .message = message, .buttons = { "是", "否", "取消" } }.ask());
            });
        };
        ask("first", first);
        QTRY_VERIFY(openAlert("first"));
        ask("second", second);
        QTRY_VERIFY(openAlert("second"));

        // The older question is answered while the newer one is open. With one event loop nested
        // in the other, its answer would be held back until the newer one ended.
        press(*openAlert("first"), "否");
        QCOMPARE(first.wait(10s), 1);
        QVERIFY(openAlert("second"));
        press(*openAlert("second"), "是");
        QCOMPARE(second.wait(10s), 0);
    }

    void workersQuestionIsNotBlockedByAModalOne()
    {
        const Answer<int> answer;
        // This runs inside the modal ask() below, so the worker's question opens while a modal
        // alert is already there. The modal one is answered last, which lets ask() return.
        MainQueue::post([&] {
            GlobalQueue::post([=] { answer.give(Alert { .message = "worker" }.ask()); });
            QTRY_VERIFY(openAlert("worker"));
            // A blocked window would swallow the click.
            QTest::mouseClick(openAlert("worker")->findChild<QPushButton*>(), Qt::LeftButton);
            QTRY_VERIFY(!openAlert("worker"));
            press(*openAlert("modal"), "好");
        });
        QCOMPARE(Alert { .message = "modal" }.ask(), 0);
        QCOMPARE(answer.wait(10s), 0);
    }
};

QTEST_MAIN(AlertTest)
#include "AlertTest.moc"
