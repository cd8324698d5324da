/*
 * Opens the inspector of a menu item in a window, works its controls as a user would, and compares
 * what the database then holds. open() adds an item to a fresh menu, asks the view model which
 * form suits it and shows that form. Most user actions are functions called Act, which find their
 * control by caption and can therefore serve as columns of test data. After an act, showOther()
 * leaves the item, which must bring pending input into the database, and stored() reads a single
 * column back. Further tests cover the icon picker, the help button and the way the Tab key takes.
 */
#include "Common/Views/HelpButton.h"
#include "Common/Views/PlaceholderTextView.h"
#include "Common/Views/SegmentedControl.h"
#include "Common/Views/ShortcutRecorderField.h"
#include "Core/Data/AppDatabase.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/MenuTemplateManager.h"
#include "Core/Data/SFSymbolCatalog.h"
#include "Core/Data/Sql.h"
#include "Core/UI/FormControls.h"
#include "Features/MenuEditor/ViewModels/InspectorContainerViewModel.h"
#include "Features/MenuEditor/Views/Inspector/IconGridPicker.h"
#include "Features/MenuEditor/Views/Inspector/MenuInspector.h"
#include "Features/MenuEditor/Views/Inspector/StatusBarMenuInspector.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Processes/ProcessEnvironment.h"
#include "Platform/Desktop/Dialogs/ApplicationPanel.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Images/Pictures.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/ScriptedPanels.h"
#include "Tests/Support/TestContainer.h"
#include "Tests/Support/UserActs.h"

#include <QApplication>
#include <QBoxLayout>
#include <QClipboard>
#include <QComboBox>
#include <QDir>
#include <QLabel>
#include <QLineEdit>
#include <QListView>
#include <QListWidget>
#include <QMenu>
#include <QPushButton>
#include <QScrollArea>
#include <QStackedWidget>
#include <QTest>
#include <QTextEdit>

namespace {

using Act = std::function<void(QWidget& inspector)>;

/// The control with this caption, or the button with this title.
template <class Control> Control* find(const QWidget& inspector, const QString& name)
{
    // The type narrows the search: "播放声音" is both a switch and a list of sounds, and asking for a
    // button or a combo box tells them apart.
    const auto controls = inspector.findChildren<Control*>();
    for (auto* candidate : controls) {
        if (candidate->accessibleName() == name)
            return candidate;
    }
    // Titles count only when no control has the name as its caption, so a caption wins wherever it
    // stands in the form.
    for (auto* candidate : controls) {
        if (candidate->property("text") == name)
            return candidate;
    }
    return nullptr;
}

// For controls that must be there: a missing one ends the whole program, so callers use the
// reference unchecked. Tests that expect a control to be absent call find() instead.
template <class Control> Control& control(const QWidget& inspector, const QString& name)
{
    auto* found = find<Control>(inspector, name);
    if (!found)
        qFatal("No control \"%s\"", qUtf8Printable(name));
    return *found;
}

// Clicks the tab as a user would. An unknown title clicks nothing, and the comparison at the end
// reports it.
void openTab(QWidget& inspector, const QString& title)
{
    auto* tabs = inspector.findChild<SegmentedControl*>();
    for (int index = 0; index < tabs->count(); ++index) {
        if (tabs->tabText(index) == title)
            QTest::mouseClick(tabs, Qt::LeftButton, {}, tabs->tabRect(index).center());
    }
    QCOMPARE(tabs->tabText(tabs->currentIndex()), title);
}

// The titles from first to last, so that comparing lists checks their order too.
QStringList tabsOf(const QWidget& inspector)
{
    const auto* tabs = inspector.findChild<SegmentedControl*>();
    QStringList titles;
    for (int index = 0; index < tabs->count(); ++index)
        titles << tabs->tabText(index);
    return titles;
}

QString selectedTab(const QWidget& inspector)
{
    const auto* tabs = inspector.findChild<SegmentedControl*>();
    return tabs->tabText(tabs->currentIndex());
}

/// Replaces the text; the focus stays.
Act type(const QString& field, const QString& text)
{
    // Nothing happens here yet: the act is run later on the form that is open by then, so it can
    // be made before the form exists.
    return [=](QWidget& inspector) {
        auto& line = control<QLineEdit>(inspector, field);
        line.setFocus();
        line.selectAll();
        // Typing an empty text would press no key and leave the old one, so Delete takes away the
        // selection instead.
        text.isEmpty() ? QTest::keyClick(&line, Qt::Key_Delete) : QTest::keyClicks(&line, text);
    };
}

// Brings the text in at one stroke and with its line breaks, which single keys can't do.
Act paste(const QString& field, const QString& text)
{
    return [=](QWidget& inspector) {
        auto& line = control<QLineEdit>(inspector, field);
        line.setFocus();
        line.selectAll();
        QGuiApplication::clipboard()->setText(text);
        line.paste();
    };
}

/// An input method hands over its word only after the user has gone to another window.
Act leaveWindowAtWord(const QString& field, const QString& word)
{
    return [=](QWidget& inspector) {
        auto& line = control<QLineEdit>(inspector, field);
        line.setFocus();
        line.selectAll();
        // The order is the point: a word is begun, the focus goes because the window does, and
        // only then is the word committed. The events are sent rather than posted, so each is
        // dealt with before the next.
        QInputMethodEvent begun("w", {});
        QCoreApplication::sendEvent(&line, &begun);
        QFocusEvent left(QEvent::FocusOut, Qt::ActiveWindowFocusReason);
        QCoreApplication::sendEvent(&line, &left);
        QInputMethodEvent done;
        done.setCommitString(word);
        QCoreApplication::sendEvent(&line, &done);
    };
}

// Inserts the text as a whole, so tabs and line breaks arrive as characters and not as keys with a
// meaning of their own. An empty text just removes what was selected.
Act typeInArea(const QString& field, const QString& text)
{
    return [=](QWidget& inspector) {
        auto& area = control<QTextEdit>(inspector, field);
        area.setFocus();
        area.selectAll();
        area.insertPlainText(text);
    };
}

Act click(const QString& title)
{
    return [=](QWidget& inspector) {
        auto& button = control<QAbstractButton>(inspector, title);
        // Near the left edge, because a check box can be wider than its box and title, and a click
        // beyond these does nothing.
        QTest::mouseClick(&button, Qt::LeftButton, {}, { 8, button.height() / 2 });
    };
}

/// With the keys, as the open list would need a screen.
Act choose(const QString& box, const QString& title)
{
    return [=](QWidget& inspector) {
        auto& choices = control<QComboBox>(inspector, box);
        const auto wanted = choices.findText(title);
        QVERIFY2(wanted >= 0, qUtf8Printable(title));
        // Home goes to the first entry and Down moves on until the wanted one is reached. The box
        // has to be enabled, or the keys wouldn't move it.
        choices.setFocus();
        QTest::keyClick(&choices, Qt::Key_Home);
        while (choices.currentIndex() < wanted)
            QTest::keyClick(&choices, Qt::Key_Down);
    };
}

// Steps from a number that has been typed but not yet confirmed: "5" followed by Down has to give
// 4.
Act typeAndStep(const QString& count, const QString& number, Qt::Key key)
{
    return [=](QWidget& inspector) {
        type(count, number)(inspector);
        QTest::keyClick(&control<QLineEdit>(inspector, count), key);
    };
}

// A click starts the recording and the next key ends it. Events still waiting are handled before
// the act returns.
Act record(Qt::Key key, Qt::KeyboardModifiers held)
{
    return [=](QWidget& inspector) {
        auto* recorder = inspector.findChild<ShortcutRecorderField*>();
        QTest::mouseClick(recorder, Qt::LeftButton);
        QTest::keyClick(recorder, key, held);
        QCoreApplication::processEvents();
    };
}

/// Picks this application in every panel.
class ScriptedApplicationPanels : public ApplicationPanelPresenter {
public:
    explicit ScriptedApplicationPanels(const QString& desktopFile)
        : m_desktopFile(desktopFile)
    {
    }

    void present(
        const ApplicationPanel&, QWidget*, ApplicationPanel::Completion completion) override
    {
        // Answers before present() returns, so a test can check the result right after its click.
        completion(m_desktopFile);
    }

private:
    const QString m_desktopFile;
    // Stands last, so it is made once the file name is set and goes before the name does.
    Substitute<ApplicationPanelPresenter> m_substitute { *this };
};

}

// Lets QTest keep an act in a column of its data.
Q_DECLARE_METATYPE(Act)

/// The forms of menu items with a real menu behind them.
class InspectorTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void initTestCase() { Appearance::shared().install(); }

    // Runs before each row of data as well, so no test sees the items of another.
    void init()
    {
        m_container = std::make_unique<TestContainer>();
        m_menus = std::make_unique<MenuManager>(m_container->database());
    }

    // Goes from the top down: the window and its form, then the manager, and last the container
    // whose database the manager was given.
    void cleanup()
    {
        close();
        m_menus.reset();
        m_container.reset();
    }

    // The sections are those of all tabs together. One that isn't listed in a row must be absent
    // from that form.
    void tabsFollowTheActionType_data()
    {
        QTest::addColumn<QString>("location");
        QTest::addColumn<QString>("actionType");
        QTest::addColumn<QStringList>("tabs");
        QTest::addColumn<QStringList>("sections");

        const auto row = [](const QString& location, const QString& actionType,
                             const QStringList& tabs, const QStringList& sections) {
            QTest::addRow("%s in %s", qUtf8Printable(actionType), qUtf8Printable(location))
                << location << actionType << tabs << sections;
        };
        const QStringList usual { "基本", "显示", "执行" };
        const auto& context = MenuLocation::context;
        row(context, ActionType::newFile, usual,
            { "目标扩展名", "在文件管理器中显示", "创建后打开", "权限" });
        row(context, ActionType::openFolder, usual, { "目标文件夹" });
        row(context, ActionType::copyTo, usual, { "目标文件夹", "在文件管理器中显示", "权限" });
        row(context, ActionType::openWith, usual, { "打开方式", "每个文件单独打开" });
        row(context, ActionType::plugin, usual, { "管理此插件...", "权限" });
        row(context, ActionType::builtin, usual, {});
        row(context, ActionType::script, { "基本", "脚本", "显示", "执行" }, { "解释器", "权限" });
        row(context, ActionType::submenu, { "基本" }, {});
        row(context, ActionType::separator, { "基本" }, {});

        // Items of the status bar have no "显示" tab. Those that do something have a shortcut
        // instead, which a submenu lacks.
        const auto& statusBar = MenuLocation::statusBar;
        row(statusBar, ActionType::openFolder, { "基本", "执行" }, { "快捷键", "目标文件夹" });
        row(statusBar, ActionType::plugin, { "基本", "执行" },
            { "快捷键", "管理此插件...", "权限" });
        row(statusBar, ActionType::script, { "基本", "脚本", "执行" },
            { "快捷键", "解释器", "权限" });
        row(statusBar, ActionType::submenu, { "基本" }, {});
    }

    void tabsFollowTheActionType()
    {
        QFETCH(QString, location);
        QFETCH(QString, actionType);
        QFETCH(QStringList, tabs);
        QFETCH(QStringList, sections);

        auto& inspector = open(MenuItem("Item", actionType, location));
        QCOMPARE(tabsOf(inspector), tabs);
        // Goes through every known section and not just the expected ones, so one too many fails
        // as well as one too few. The search takes in tabs that aren't open.
        for (const auto* section :
            { "快捷键", "目标文件夹", "目标扩展名", "打开方式", "管理此插件...", "解释器",
                "创建后打开", "每个文件单独打开", "在文件管理器中显示", "权限" })
            QVERIFY2(
                bool(find<QWidget>(inspector, section)) == sections.contains(section), section);
    }

    // Every call of open() adds a new item, so what is remembered can't hang on the item. It has
    // to carry over from one kind of form to another.
    void chosenTabIsRemembered()
    {
        const MenuItem script("Script", ActionType::script);
        const MenuItem folder("Folder", ActionType::openFolder);
        openTab(open(script), "脚本");
        // A folder item has no script tab and falls back to the first. That must not replace the
        // choice, as the next script shows.
        QCOMPARE(selectedTab(open(folder)), "基本");
        QCOMPARE(selectedTab(open(script)), "脚本");
        openTab(open(script), "执行");
        QCOMPARE(selectedTab(open(folder)), "执行");
        // The status bar has a form of its own, yet it follows the tab chosen in the other one.
        QCOMPARE(
            selectedTab(open({ "Panel", ActionType::script, MenuLocation::statusBar })), "执行");
        openTab(open(folder), "基本");
    }

    void everyFieldIsStored_data()
    {
        QTest::addColumn<QString>("location");
        QTest::addColumn<QString>("actionType");
        QTest::addColumn<QString>("tab");
        QTest::addColumn<Act>("act");
        QTest::addColumn<QString>("column");
        QTest::addColumn<QString>("value");

        QString location = MenuLocation::context;
        QString actionType;
        QString tab;
        // Takes location, action type and tab as they are at the time of the call. The assignments
        // between the rows therefore belong to the rows after them, and a row moved past one is
        // tested on another form.
        const auto row = [&](const char* column, const Act& act, const QString& value) {
            QTest::addRow("%s: %s", column, qUtf8Printable(value))
                << location << actionType << tab << act << column << value;
        };

        actionType = ActionType::script;
        tab = "基本";
        row("title", type("标题", "New title"), "New title");
        // A title has one line, so the line break becomes a single space.
        row("title", paste("标题", "Two\r\nlines"), "Two lines");
        // Keys that take it away letter by letter.
        row("title", type("标题", "a\b"), "Item");
        row("title", leaveWindowAtWord("标题", "文件"), "文件");
        row("enabled", click("启用"), "0");
        row("show_icon", click("显示图标"), "0");
        tab = "脚本";
        row("script_type", type("解释器", "python3"), "python3");
        // An emptied interpreter is stored as an empty text, while an emptied script becomes NULL
        // two rows further down.
        row("script_type", type("解释器", ""), "");
        row("script_content", typeInArea("脚本内容", "echo\t1"), "echo\t1");
        row("script_content", typeInArea("脚本内容", ""), "NULL");
        // A lone PATH is stored as the bare path. As soon as another variable stands beside it,
        // the text is kept with its names, and a PATH without a value is stored as NULL.
        row("script_env_path", typeInArea("环境变量", "PATH=/opt/bin\n"), "/opt/bin");
        row("script_env_path", typeInArea("环境变量", "PATH=/opt/bin\nLANG=C"),
            "PATH=/opt/bin\nLANG=C");
        row("script_env_path", typeInArea("环境变量", "LANG=C"), "LANG=C");
        row("script_env_path", typeInArea("环境变量", "PATH="), "NULL");
        tab = "显示";
        // The column is the one for the other kind: showing an item only for folders turns files
        // off, and the other way round.
        row("show_on_files", choose("显示时机", "仅选中文件夹时"), "0");
        row("show_on_folders", choose("显示时机", "仅选中文件时"), "0");
        row("file_match_type", choose("文件 名称匹配", "正则表达式"), "regex");
        row("file_executable_only", click("需有执行权限 (+x)"), "1");
        // Commas between thousands are accepted. What isn't a usable number, such as "-3" or a
        // word, ends as 0.
        row("min_files", type("文件 最少选中：", "5,000"), "5000");
        row("max_files", type("文件 最多选中：", "-3"), "0");
        row("min_folders", type("文件夹 最少选中：", "word"), "0");
        row("max_folders", typeAndStep("文件夹 最多选中：", "5", Qt::Key_Down), "4");
        // The number that was stored before.
        row("max_folders", typeAndStep("文件夹 最多选中：", "1", Qt::Key_Up), "2");
        // The arrow key doesn't go beyond 2000, though a larger number can be typed, like the
        // 5,000 above.
        row("max_folders", typeAndStep("文件夹 最多选中：", "2000", Qt::Key_Up), "2000");
        tab = "执行";
        row("exec_privilege", choose("权限", "每次询问"), "ask");
        row("require_confirm", click("需要确认"), "1");
        row("notify_type", choose("提示方式", "显示结果"), "result_dialog");
        row("play_sound", click("播放声音"), "0");
        row("sound_name", choose("播放声音", "Ping"), "Ping.aiff");
        // The default sound has no file name of its own. Choosing it has to clear the "Pop.aiff"
        // the item starts with.
        row("sound_name", choose("播放声音", "默认 (Glass)"), "NULL");

        actionType = ActionType::newFile;
        tab = "基本";
        row("file_extension", type("目标扩展名", ".txt"), ".txt");
        tab = "执行";
        row("open_after_create", click("创建后打开"), "1");
        actionType = ActionType::copyTo;
        row("reveal_after_action", click("在文件管理器中显示"), "1");
        actionType = ActionType::openWith;
        row("open_each_separately", click("每个文件单独打开"), "1");
        tab = "基本";
        row("open_type", choose("打开方式", "应用路径"), "app_path");
        row("action_target", type("目标", "gedit"), "gedit");
        row("action_target", type("目标", ""), "NULL");

        location = MenuLocation::statusBar;
        actionType = ActionType::script;
        row("title", type("标题", "New title"), "New title");
        // Ctrl is written as ⌘ in a stored shortcut. Delete during a recording takes the shortcut
        // away.
        row("shortcut_key", record(Qt::Key_K, Qt::ControlModifier), "⌘K");
        row("shortcut_key", record(Qt::Key_Delete, {}), "NULL");
        tab = "脚本";
        row("script_content", typeInArea("脚本内容", "echo 1"), "echo 1");
        tab = "执行";
        row("notify_type", choose("提示方式", "无"), "none");
    }

    /// Also when another item is chosen at once.
    void everyFieldIsStored()
    {
        QFETCH(QString, location);
        QFETCH(QString, actionType);
        QFETCH(QString, tab);
        QFETCH(Act, act);
        QFETCH(QString, column);
        QFETCH(QString, value);

        MenuItem item("Item", actionType, location);
        // The item starts with values that differ from the expected ones, so a field that is never
        // written shows up as a failure.
        item.scriptType = "old";
        item.scriptContent = "old";
        item.scriptEnvPath = "/old";
        item.actionTarget = "old";
        item.shortcutKey = "⌘O";
        item.playSound = true;
        item.soundPath = "Pop.aiff";
        item.minFolders = 2;
        item.maxFolders = 2;
        item.maxFiles = 2;
        auto& inspector = open(item);
        openTab(inspector, tab);
        act(inspector);
        // Comes straight after the act, with no wait in between, so input that is still held back
        // must be stored on leaving.
        showOther();
        QCOMPARE(stored(column), value);
    }

    /// Input methods pass over what makes a field read-only for other keys.
    void pathsAreOnlyRead()
    {
        MenuItem item("Item", ActionType::copyTo);
        item.targetPath = "~/Files";
        auto& inspector = open(item);
        leaveWindowAtWord("目标文件夹", "文件")(inspector);
        QCOMPARE(control<QLineEdit>(inspector, "目标文件夹").text(), "~/Files");
    }

    // The point 2, 2 lies in the margin of the page. The page itself has to take the focus there,
    // or keys would still go into the title.
    void aClickBesideAFieldTakesTheKeys()
    {
        auto& inspector = open(MenuItem("Item", ActionType::copyTo));
        auto& title = control<QLineEdit>(inspector, "标题");
        title.setFocus();
        auto* page = title.parentWidget();
        QTest::mouseClick(page, Qt::LeftButton, {}, { 2, 2 });
        QCOMPARE(inspector.window()->focusWidget(), page);
    }

    // A title that still is the preset one follows the folder: "复制到..." and "/srv/Class 7" give
    // "复制到Class 7". Only the last part of the path is used.
    void aChosenFolderNamesANewItem()
    {
        ScriptedFilePanels panels;
        panels.chooseNext({ "/srv/Class 7" });
        auto& inspector = open(MenuItem("复制到...", ActionType::copyTo));
        click("选择文件夹...")(inspector);
        QCOMPARE(stored("title"), "复制到Class 7");
        auto& title = control<QLineEdit>(inspector, "标题");
        QCOMPARE(title.text(), "复制到Class 7");

        // An empty title isn't stored, so the last one stays in the database.
        type("标题", "")(inspector);
        title.clearFocus();
        QCOMPARE(stored("title"), "复制到Class 7");
    }

    // One row for each field that takes free text, named by its caption and the tab it is on.
    void typingCanBeTakenBack_data()
    {
        QTest::addColumn<QString>("actionType");
        QTest::addColumn<QString>("tab");
        QTest::addColumn<QString>("field");
        const auto row
            = [](const char* name, const char* actionType, const char* tab, const char* field) {
                  QTest::newRow(name) << QString(actionType) << QString(tab) << QString(field);
              };
        row("title", "script", "基本", "标题");
        row("interpreter", "script", "脚本", "解释器");
        row("environment", "script", "脚本", "环境变量");
        row("script", "script", "脚本", "脚本内容");
        row("extension", "new_file", "基本", "目标扩展名");
        row("application", "open_with", "基本", "目标");
    }

    /// By the field itself, after what was typed has been stored.
    void typingCanBeTakenBack()
    {
        QFETCH(QString, actionType);
        QFETCH(QString, tab);
        QFETCH(QString, field);
        // The form shows the title in other words.
        MenuItem item("文稿", actionType);
        // Ties the item to the template of the same title, so that it counts as one made from that
        // template.
        for (const auto& menuTemplate : MenuTemplateManager::shared().fetchAll()) {
            if (menuTemplate->title == item.title)
                item.templateId = menuTemplate->id;
        }
        auto& inspector = open(item);
        // Read back after the item was added, so the comparison starts from what the database
        // really holds.
        const auto before = *m_menus->fetch(*m_item.id);
        const auto& undo = m_tree->undoManager();
        openTab(inspector, tab);
        // The local variable has the name of the function, which is why the function is called
        // with its scope.
        auto& control = ::control<QWidget>(inspector, field);
        control.setFocus();
        QTest::keyClicks(&control, "a");
        // Typing is stored after a delay. Only when the undo manager knows the change can Ctrl+Z
        // meet text that has already been saved.
        QTRY_COMPARE(undo.undoActionName(), "修改菜单项");
        QTest::keyClick(&control, Qt::Key_Z, Qt::ControlModifier);
        showOther();
        auto after = *m_menus->fetch(*m_item.id);
        // Storing and taking back may both renew the time of the last change. It is evened out,
        // and everything else has to be equal.
        after.updatedAt = before.updatedAt;
        QCOMPARE(after, before);
    }

    // The item holds values its form has no entry for. Each control then shows some entry of its
    // own, such as "普通用户" for "wheel", but that must not be written back.
    void unknownValuesAreLeftAlone()
    {
        MenuItem item("复制路径", ActionType::newFile);
        item.actionTarget = "gone.txt";
        item.execPrivilege = "wheel";
        item.notifyType = NotifyType::resultDialog;
        item.soundPath = "Custom.aiff";
        item.playSound = true;
        item.fileMatchType = MatchType::general;
        item.folderMatchType = MatchType::executable;
        item.maxFiles = 5000;
        auto& inspector = open(item);
        const auto before = *m_menus->fetch(*m_item.id);

        QCOMPARE(control<QComboBox>(inspector, "文件 名称匹配").currentText(), "不限制");
        QCOMPARE(control<QComboBox>(inspector, "权限").currentText(), "普通用户");
        QCOMPARE(control<QComboBox>(inspector, "提示方式").currentText(), "系统通知");
        QCOMPARE(control<QComboBox>(inspector, "播放声音").currentText(), "默认 (Glass)");
        QCOMPARE(control<QLineEdit>(inspector, "文件 最多选中：").text(), "5000");
        // Whoever only passes through changes nothing.
        for (const auto& tab : tabsOf(inspector)) {
            openTab(inspector, tab);
            // Thirty presses of Tab lead through the controls of the tab, so that fields gain and
            // lose the focus without being edited.
            for (int count = 0; count < 30; ++count)
                QTest::keyClick(m_window->windowHandle(), Qt::Key_Tab);
        }
        showOther();
        // The time of the last change isn't evened out here, so an idle write would be noticed
        // too.
        QCOMPARE(*m_menus->fetch(*m_item.id), before);
        openTab(open(item), "基本");
    }

    // Choosing "总是显示" only disables the rules. The patterns stay in the database and are there
    // again when the user changes back.
    void alwaysShownKeepsItsRules()
    {
        MenuItem item("Item", ActionType::script);
        item.fileMatchType = MatchType::extension;
        item.setFileMatchPatternList(QStringList { "jpg" });
        auto& inspector = open(item);
        openTab(inspector, "显示");
        QVERIFY(control<QListWidget>(inspector, "文件 模式").isEnabled());
        choose("显示时机", "总是显示")(inspector);
        for (const auto* name :
            { "文件 名称匹配", "文件 模式", "文件 最少选中：", "文件夹 最多选中：" })
            QVERIFY2(!find<QWidget>(inspector, name)->isEnabled(), name);
        QCOMPARE(stored("file_match_patterns"), "[\"jpg\"]");
    }

    void saysWhenNoSelectionFits()
    {
        MenuItem item("Item", ActionType::script);
        item.minFiles = 3;
        auto& inspector = open(item);
        openTab(inspector, "显示");
        // Found by its words while it is still hidden, and kept as a reference, so the same label
        // is looked at after each change.
        const auto& warning
            = control<QLabel>(inspector, "「最多」小于「最少」，任何选择都不符合。");
        QVERIFY(!warning.isVisible());
        // The "\r" presses Return, which confirms the number while the field keeps the focus. From
        // 3 to at most 2 nothing fits, and from 2 to at most 2 exactly two files do.
        type("文件 最多选中：", "2\r")(inspector);
        QVERIFY(warning.isVisible());
        type("文件 最少选中：", "2\r")(inspector);
        QVERIFY(!warning.isVisible());
    }

    void addsPatterns_data()
    {
        QTest::addColumn<QString>("matchType");
        QTest::addColumn<QString>("entered");
        QTest::addColumn<QString>("patterns");
        // Extensions lose their spaces and the dot and become lower case: " .JPG " is added as
        // jpg. They can be given as a list, also with the Chinese comma, and "PNG" counts as the
        // png that is already there.
        QTest::newRow("extension") << MatchType::extension << " .JPG "
                                   << "[\"png\",\"jpg\"]";
        QTest::newRow("several extensions") << MatchType::extension << "jpg，.gif"
                                            << "[\"png\",\"jpg\",\"gif\"]";
        QTest::newRow("there already") << MatchType::extension << "PNG"
                                       << "[\"png\"]";
        // An expression loses only the spaces around it. Its capitals stay, since they matter in a
        // match.
        QTest::newRow("expression") << MatchType::regex << " ^IMG_ "
                                    << "[\"png\",\"^IMG_\"]";
        QTest::newRow("white space") << MatchType::regex << "  "
                                     << "[\"png\"]";
    }

    void addsPatterns()
    {
        QFETCH(QString, matchType);
        QFETCH(QString, entered);
        QFETCH(QString, patterns);

        ScriptedAlerts alerts;
        auto& inspector = openWithPatterns({ "png" }, matchType);
        // The answer is laid ready before the click that brings up the question.
        alerts.answerNext(
            "添加", [&](QWidget& field) { static_cast<QLineEdit&>(field).setText(entered); });
        click("添加")(inspector);
        // The question is answered from the event loop, so the new list may take a moment to
        // arrive.
        QTRY_COMPARE(stored("file_match_patterns"), patterns);
        QCOMPARE(alerts.asked().size(), 1);

        control<QListWidget>(inspector, "文件 模式").setCurrentRow(0);
        click("移除")(inspector);
        // Works out the list without its first entry: from ["png","jpg"] the part after the first
        // comma is "jpg"], and a bracket is put before it. Without a comma png was the only one,
        // and an empty list remains.
        QCOMPARE(stored("file_match_patterns"),
            patterns.contains(',') ? '[' + patterns.section(',', 1) : QString("[]"));
    }

    void newPatternsAreSeen()
    {
        ScriptedAlerts alerts;
        auto& inspector
            = openWithPatterns({ "png", "jpg", "gif", "svg", "bmp" }, MatchType::extension);
        alerts.answerNext(
            "添加", [](QWidget& field) { static_cast<QLineEdit&>(field).setText("webp"); });
        click("添加")(inspector);
        auto& patterns = control<QListWidget>(inspector, "文件 模式");
        QTRY_COMPARE(patterns.count(), 6);
        // The new entry is the sixth, number 5 counted from zero. It has to lie in view
        // completely, so the list must have scrolled to it.
        QVERIFY(patterns.viewport()->rect().contains(patterns.visualItemRect(patterns.item(5))));
    }

    /// The next control is a switch, which the Space bar would turn on.
    void patternsAreRemovedOneAfterTheOther()
    {
        auto& inspector = openWithPatterns({ "png", "jpg", "gif", "svg" }, MatchType::extension);
        auto& patterns = control<QListWidget>(inspector, "文件 模式");
        patterns.setFocus();
        // The list selects its first row when it gets the focus, so the keys have something to
        // work on at once.
        QVERIFY(patterns.item(0)->isSelected());
        patterns.setCurrentRow(1);
        QTest::keyClick(m_window->windowHandle(), Qt::Key_Delete);
        QCOMPARE(patterns.count(), 3);
        control<QPushButton>(inspector, "移除").setFocus();
        // Space presses the button again and again without a new selection in between. After each
        // removal another row must be selected and the button must keep the focus.
        for (int count = 2; count >= 0; --count) {
            QTest::keyClick(m_window->windowHandle(), Qt::Key_Space);
            QCOMPARE(patterns.count(), count);
        }
        // One press more than there are patterns: with the list empty it has to come to nothing.
        QTest::keyClick(m_window->windowHandle(), Qt::Key_Space);
        QCOMPARE(stored("file_executable_only"), "0");
    }

    /// Who has read what a field is for clicks into it and writes.
    void explanationsLeaveClicksToTheField()
    {
        QWidget window;
        QHBoxLayout row(&window);
        QLineEdit field;
        HelpButton button("Why");
        row.addWidget(&field);
        row.addWidget(&button);
        window.show();
        // The explanation is a frame directly below the button in the object tree, so counting
        // such frames tells whether it is open.
        const auto explanations
            = [&] { return button.findChildren<QFrame*>(Qt::FindDirectChildrenOnly).size(); };
        const auto click = [&](const QWidget& control) {
            // The click goes to the window and not to the control, so Qt decides who receives it.
            // An explanation that swallowed it would leave the field without focus.
            QTest::mouseClick(window.windowHandle(), Qt::LeftButton, {},
                control.mapTo(&window, control.rect().center()));
        };
        click(button);
        QCOMPARE(explanations(), 1);
        // One click has to do both: close the explanation and reach the field.
        click(field);
        QVERIFY(field.hasFocus());
        QTRY_COMPARE(explanations(), 0);
    }

    void brokenExpressionComesBack()
    {
        ScriptedAlerts alerts;
        auto& inspector = openWithPatterns({ "(old" }, MatchType::regex);
        // The item already has a broken pattern. The tool tip of its row must say something other
        // than the pattern itself.
        QVERIFY(!control<QListWidget>(inspector, "文件 模式").item(0)->toolTip().contains("(old"));
        QString offered;
        // Three answers for three questions in a row: the entry, the message that it is broken,
        // and the entry again, which must offer the text just typed. Cancelling there leaves the
        // stored list alone.
        alerts.answerNext(
            "添加", [](QWidget& field) { static_cast<QLineEdit&>(field).setText("[abc"); });
        alerts.answerNext("好");
        alerts.answerNext(
            "取消", [&](QWidget& field) { offered = static_cast<QLineEdit&>(field).text(); });
        click("添加")(inspector);
        QTRY_COMPARE(alerts.asked().size(), 3);
        QCOMPARE(alerts.asked().at(1).message, "「[abc」不是有效的正则表达式");
        QCOMPARE(offered, "[abc");
        QCOMPARE(stored("file_match_patterns"), "[\"(old\"]");
    }

    // An empty answer stands for no question at all. The user is asked only in the first two rows,
    // and "取消" brings back the old ⌘O.
    void shortcutWithAltIsAsked_data()
    {
        QTest::addColumn<QString>("actionType");
        QTest::addColumn<QString>("privilege");
        QTest::addColumn<QString>("answer");
        QTest::addColumn<QString>("stored");
        QTest::addColumn<bool>("isInSubmenu");
        const auto row = [](const char* name, const char* type, const char* privilege,
                             const char* answer, const char* stored, bool isInSubmenu = false) {
            QTest::newRow(name) << QString(type) << QString(privilege) << QString(answer)
                                << QString(stored) << isInSubmenu;
        };
        row("anyway", "script", "user", "仍要使用", "⌥⌘K");
        row("rather not", "script", "ask", "取消", "⌘O");
        row("always as administrator", "script", "root", "", "⌥⌘K");
        row("never as administrator", "open_folder", "user", "", "⌥⌘K");
        row("in a submenu", "script", "user", "", "⌥⌘K", true);
    }

    void shortcutWithAltIsAsked()
    {
        QFETCH(QString, actionType);
        QFETCH(QString, privilege);
        QFETCH(QString, answer);
        QFETCH(QString, stored);
        QFETCH(bool, isInSubmenu);

        ScriptedAlerts alerts;
        if (!answer.isEmpty())
            alerts.answerNext(answer);
        MenuItem item("Item", actionType, MenuLocation::statusBar);
        item.execPrivilege = privilege;
        item.shortcutKey = "⌘O";
        if (isInSubmenu) {
            // The submenu is saved first, because the item needs its id as a parent.
            MenuItem submenu("Folder", ActionType::submenu, MenuLocation::statusBar);
            item.parentMenuId = m_menus->save(submenu).id;
        }
        auto& inspector = open(item);
        record(Qt::Key_K, Qt::ControlModifier | Qt::AltModifier)(inspector);
        // The expected value has the name of the method and hides it, hence the pointer.
        QTRY_COMPARE(this->stored("shortcut_key"), stored);
        QCOMPARE(alerts.asked().size(), answer.isEmpty() ? 0 : 1);
        const auto* recorder = inspector.findChild<ShortcutRecorderField*>();
        // The field has to agree with the database, also when the answer was no and it must return
        // to the old shortcut.
        QTRY_COMPARE(recorder->shortcut()->displayString(), stored);
    }

    void chosenApplicationBecomesTheTarget_data()
    {
        QTest::addColumn<QString>("openType");
        QTest::addColumn<bool>("hasNamesake");
        QTest::addColumn<QString>("storedType");
        // "FILE" stands for the path of the desktop file, which is known only once the test has
        // its container.
        QTest::addColumn<QString>("target");
        // clang-format off
        QTest::newRow("name") << OpenType::appName << false << OpenType::appName << "Text Editor";
        // Two applications with the same name can't be told apart by it, so the path is stored and
        // the type changes with it.
        QTest::newRow("name of two") << OpenType::appName << true << OpenType::appPath << "FILE";
        // The identifier is the path below "applications" with a dash for the slash and without
        // the suffix: example/Editor.desktop becomes example-Editor.
        QTest::newRow("identifier") << OpenType::bundleId << true << OpenType::bundleId << "example-Editor";
        QTest::newRow("path") << OpenType::appPath << false << OpenType::appPath << "FILE";
        // clang-format on
    }

    void chosenApplicationBecomesTheTarget()
    {
        QFETCH(QString, openType);
        QFETCH(bool, hasNamesake);
        QFETCH(QString, storedType);
        QFETCH(QString, target);

        const auto picture = m_container->path("editor.png");
        QVERIFY(makePicture(picture));
        // The name comes in two languages. The plain one is stored as the target, and the Chinese
        // one is what the form shows.
        const QByteArray entry
            = "[Desktop Entry]\nType=Application\nName=Text Editor\nName[zh_CN]=文本编辑器\n"
              "Exec=/bin/true %f\nIcon="
            + picture.toUtf8();
        // Set before the form is opened, so that applications are looked up in the container's
        // folder.
        ProcessEnvironment::setValue("XDG_DATA_HOME", m_container->path("data"));
        const auto file = m_container->path("data/applications/example/Editor.desktop");
        Files::makeFolder(QFileInfo(file).path());
        Files::replaceContents(file, entry);
        if (hasNamesake)
            Files::replaceContents(m_container->path("data/applications/a.desktop"), entry);
        std::optional<ScriptedApplicationPanels> panels(file);
        MenuItem item("打开方式...", ActionType::openWith);
        item.openType = openType;
        auto& inspector = open(item);
        click("选择应用...")(inspector);
        QCOMPARE(stored("action_target"), target == "FILE" ? file : target);
        QCOMPARE(control<QLineEdit>(inspector, "目标").text(),
            storedType == OpenType::appName ? "文本编辑器" : stored("action_target"));
        QCOMPARE(stored("open_type"), storedType);
        QCOMPARE(stored("icon_type"), IconType::user);
        // The icon gets the capital of Editor.desktop, although the picture it came from is called
        // editor.png.
        QCOMPARE(stored("icon_path"), "icons/Editor.png");
        QCOMPARE(control<QLineEdit>(inspector, "标题").text(), "文本编辑器");

        // The title came from the first application and not from the user, so choosing a second
        // one may replace it.
        const auto other = m_container->path("data/applications/Paint.desktop");
        Files::replaceContents(
            other, "[Desktop Entry]\nType=Application\nName=Paint\nExec=/bin/true %f\n");
        // The first substitute is gone before the next is made, so there is never more than one.
        panels.reset();
        panels.emplace(other);
        click("选择应用...")(inspector);
        QCOMPARE(control<QLineEdit>(inspector, "标题").text(), "Paint");
    }

    void templatesBringTheirExtension()
    {
        const auto folder = m_container->path("own");
        QVERIFY(QDir().mkpath(folder));
        // Three kinds of names: one with an extension, one that begins with its only dot, and one
        // without a dot.
        Files::replaceContents(folder + "/Report.docx", "text");
        Files::replaceContents(folder + "/.gitignore", "build/");
        Files::replaceContents(folder + "/Makefile", "all:");
        ScriptedFilePanels panels;
        MenuItem item("新建文件", ActionType::newFile);
        item.actionTarget = "Excel.xlsx";
        item.fileExtension = ".xlsx";
        auto& inspector = open(item);
        const auto& title = control<QLineEdit>(inspector, "标题");
        panels.chooseNext({ folder + "/Report.docx" });
        click("导入模板...")(inspector);
        QTRY_COMPARE(stored("action_target"), "Report.docx");
        QCOMPARE(stored("file_extension"), ".docx");
        QCOMPARE(title.text(), "Report");

        // The extension goes with the template as long as it is the template's own: .docx becomes
        // .txt, and Makefile, which has none, leaves NULL.
        choose("文件模板", "Text.txt")(inspector);
        QCOMPARE(stored("action_target"), "Text.txt");
        QCOMPARE(stored("file_extension"), ".txt");
        panels.chooseNext({ folder + "/Makefile" });
        click("导入模板...")(inspector);
        QTRY_COMPARE(stored("action_target"), "Makefile");
        QCOMPARE(stored("file_extension"), "NULL");
        choose("文件模板", "Text.txt")(inspector);
        // Typed by the user, .tex stays when another template is chosen from the list. The import
        // after it sets the extension all the same.
        type("目标扩展名", ".tex")(inspector);
        choose("文件模板", "Word.docx")(inspector);
        QCOMPARE(stored("file_extension"), ".tex");
        panels.chooseNext({ folder + "/.gitignore" });
        click("导入模板...")(inspector);
        // A name that begins with its only dot counts as extension and as title in full.
        QTRY_COMPARE(stored("file_extension"), ".gitignore");
        QCOMPARE(title.text(), ".gitignore");
        auto& templates = control<QComboBox>(inspector, "文件模板");
        QCOMPARE(templates.currentText(), ".gitignore");

        // One that was put into the folder by hand, when the user comes back from there.
        Files::createFile(AppPaths::templatesDirectory() + "/Letter.odt", "Dear");
        // Names that editors give to their backups, locks and automatic copies. They must not be
        // offered as templates.
        const QStringList besideOpenFiles { "Letter.odt~", "~$Letter.docx", "#Letter.txt#" };
        for (const auto& name : besideOpenFiles)
            Files::createFile(AppPaths::templatesDirectory() + '/' + name, "");
        // Sends the signal by hand that Qt gives when a window gets the focus, which is when the
        // list is read again. The chosen entry has to outlast that.
        Q_EMIT qApp->focusWindowChanged(inspector.window()->windowHandle());
        QVERIFY(templates.findText("Letter.odt", Qt::MatchExactly) >= 0);
        for (const auto& name : besideOpenFiles)
            QCOMPARE(templates.findText(name), -1);
        QCOMPARE(templates.currentText(), ".gitignore");

        ScriptedAlerts alerts;
        alerts.answerNext("删除");
        auto& remove = control<QPushButton>(inspector, "删除模板");
        // A click made by the program doesn't move the focus, so the button is given it first.
        // Once the template is gone the focus has to rest on the page and not jump to another
        // control.
        remove.setFocus();
        remove.click();
        QTRY_COMPARE(templates.currentText(), "找不到：.gitignore");
        QCOMPARE(m_window->focusWidget(), remove.parentWidget());

        // The same for a template that was missing before the form was opened.
        item.actionTarget = "Gone.odt";
        QCOMPARE(control<QComboBox>(open(item), "文件模板").currentText(), "找不到：Gone.odt");
    }

    void importsPictures()
    {
        ScriptedAlerts alerts;
        ScriptedFilePanels panels;
        auto& inspector = open(MenuItem("Item", ActionType::script));
        openTab(inspector, "基本");
        auto picture = m_container->path("Logo.png");
        Files::replaceContents(picture, "no picture");
        // Takes the path by reference, so giving the variable another value changes what the next
        // import reads. The button opens a menu, and its second entry leads to the file panel.
        const auto import = [&] {
            panels.chooseNext({ picture });
            click("选择图标...")(inspector);
            auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
            QVERIFY(menu);
            menu->actions().at(1)->trigger();
            menu->close();
        };
        // The file has the name of a picture but holds plain text, so reading it fails and the
        // item must stay without an icon.
        alerts.answerNext("确定");
        import();
        QTRY_COMPARE(alerts.lastMessage(), "图标导入失败");
        QCOMPARE(alerts.asked().last().detail, "无法读取图片「Logo.png」。");
        QCOMPARE(stored("icon_type"), "NULL");

        QVERIFY(makePicture(picture));
        import();
        QTRY_COMPARE(stored("icon_path"), "icons/Logo.png");
        QCOMPARE(stored("icon_type"), IconType::user);

        // The file has gone: the item looks different after its import, though it stays the same.
        Files::remove(AppPaths::iconsDirectory() + "/Logo.png");
        QList<qint64> redrawn;
        // With the old file gone, the name Logo.png is free again and the stored path stays
        // "icons/Logo.png". No column tells of the new picture, so the message and the redrawn
        // form have to, and the message may come only once.
        const auto following
            = m_forms.menuItemChanged.subscribe([&](const MenuItem& item) { redrawn << *item.id; });
        const auto before = inspector.grab().toImage();
        QVERIFY(makePicture(picture, Qt::blue));
        import();
        QTRY_COMPARE(redrawn, QList { *m_item.id });
        QVERIFY(inspector.grab().toImage() != before);
        // Ends here, as the next import would add to the list.
        following.dispose();

        // The user goes on to another item meanwhile.
        picture = m_container->path("Large.png");
        QVERIFY(makePicture(picture, Qt::red));
        import();
        // Leaves the form while the import may still be running. Its result belongs to the item it
        // was started for, not to the one being shown.
        m_forms.showMenuItem(std::nullopt);
        QTRY_COMPARE(stored("icon_path"), "icons/Large.png");
    }

    void iconPickerAnswersOnce_data()
    {
        // Each row is a way to end the picker together with the answers expected of it. "none" is
        // an answer without an icon, and an empty list means that no answer came.
        QTest::addColumn<std::function<void(IconGridPicker&)>>("end");
        QTest::addColumn<QStringList>("answers");

        const auto row = [](const char* name, const std::function<void(IconGridPicker&)>& end,
                             const QStringList& answers) { QTest::newRow(name) << end << answers; };
        const auto select = [](IconGridPicker& picker) {
            auto* grid = picker.findChild<QListView*>();
            // The third of the four icons, which is CopyPath.
            QTest::mouseClick(grid->viewport(), Qt::LeftButton, {},
                grid->visualRect(grid->model()->index(2, 0)).center());
        };
        const auto search = [](IconGridPicker& picker, const QString& text) {
            QTest::keyClicks(picker.findChild<QLineEdit*>(), text);
        };
        const auto press = [](IconGridPicker& picker, Qt::Key key) {
            // Sent to the window, so the key goes to whichever control has the focus, as a real
            // one would.
            QTest::keyClick(picker.windowHandle(), key);
        };
        row("button",
            [=](IconGridPicker& picker) { select(picker), UserActs::press(picker, "确定"); },
            { "CopyPath" });
        row("Return in the grid",
            [=](IconGridPicker& picker) { select(picker), press(picker, Qt::Key_Return); },
            { "CopyPath" });
        row("arrow key",
            [=](IconGridPicker& picker) {
                // Nothing is selected yet, so the arrow key goes to the first icon and not to the
                // second.
                picker.findChild<QListView*>()->setFocus();
                press(picker, Qt::Key_Right), UserActs::press(picker, "确定");
            },
            { "ai" });
        row("cancelled",
            [=](IconGridPicker& picker) { select(picker), UserActs::press(picker, "取消"); },
            { "none" });
        row("Escape",
            [=](IconGridPicker& picker) { select(picker), press(picker, Qt::Key_Escape); },
            { "none" });
        row("closed", [=](IconGridPicker& picker) { select(picker), picker.close(); }, { "none" });
        row("nothing chosen any more",
            [=](IconGridPicker& picker) {
                const auto* accept = find<QPushButton>(picker, "确定");
                QVERIFY(!accept->isEnabled());
                select(picker);
                QVERIFY(accept->isEnabled());
                // The search hides the selected icon, and what can't be seen must not be accepted.
                search(picker, "zzz");
                QVERIFY(!accept->isEnabled());
                picker.reject();
            },
            { "none" });
        // Capitals don't matter in the search, and Return takes the first hit without a selection.
        row("the first hit",
            [=](IconGridPicker& picker) { search(picker, "COPY"), press(picker, Qt::Key_Return); },
            { "CopyPath" });
        row("the next hit",
            [=](IconGridPicker& picker) {
                // The arrow key works from the search field too: from CopyPath, the first hit, it
                // moves on to CopyTo.
                search(picker, "copy"), press(picker, Qt::Key_Right), press(picker, Qt::Key_Return);
            },
            { "CopyTo" });
        row("two words in any order",
            [=](IconGridPicker& picker) {
                search(picker, "to copy"), press(picker, Qt::Key_Return);
            },
            { "CopyTo" });
        row("in the user's language",
            [=](IconGridPicker& picker) {
                // Set as a whole, since the test's key presses are made for Latin letters.
                picker.findChild<QLineEdit*>()->setText("复制到"), press(picker, Qt::Key_Return);
            },
            { "CopyTo" });
        row("Return without a hit",
            [=](IconGridPicker& picker) {
                search(picker, "zzz"), press(picker, Qt::Key_Return);
                QVERIFY(picker.isVisible());
                picker.reject();
            },
            { "none" });
        // When the owner is deleted its picker goes with it, and nobody is told.
        row("its owner goes", [](IconGridPicker& picker) { delete picker.parentWidget(); }, {});
    }

    void iconPickerAnswersOnce()
    {
        QFETCH(std::function<void(IconGridPicker&)>, end);
        QFETCH(QStringList, answers);

        const QPointer owner(new QWidget);
        owner->show();
        QStringList answered;
        const QStringList icons { "ai", "Atom", "CopyPath", "CopyTo" };
        // Held by a pointer that turns null when the picker is deleted, which it has to see to
        // itself after it was closed.
        QPointer picker(new IconGridPicker(
            "Icons", { { {}, icons } }, [](const QString& name) { return Pictures::icon(name); },
            owner));
        picker->show([&](const auto& name) { answered << name.value_or("none"); });
        QVERIFY(QTest::qWaitForWindowActive(picker));
        end(*picker);
        // Waits until the picker is gone before it counts, so a second answer on the way out would
        // be included.
        QTRY_VERIFY(!picker);
        QCOMPARE(answered, answers);
        // Does nothing if the act has deleted the owner already, as the pointer is null by then.
        delete owner;
    }

    // The size is kept when a picker is closed, even with no icon chosen, and holds for the next
    // one made.
    void iconPickerOpensAsLargeAsTheLastOne()
    {
        const QSize size(450, 400);
        IconGridPicker last("Icons", {}, {}, nullptr);
        last.resize(size);
        last.reject();
        QCOMPARE(IconGridPicker("Icons", {}, {}, nullptr).size(), size);
    }

    /// Whatever the width, a section begins a line.
    void sectionsBeginALine()
    {
        const QPointer owner(new QWidget);
        auto* picker = IconGridPicker::symbolPicker(owner);
        picker->show([](const auto&) {});
        auto* grid = picker->findChild<QListView*>();
        const auto common = int(SFSymbolCatalog::commonSymbols().size());
        // Each width may fit another number of icons on a line, and so needs another number of
        // blanks.
        for (const auto width : { 420, 520, 611, 800 }) {
            picker->resize(width, 500);
            QCoreApplication::processEvents();
            const auto left = grid->visualRect(grid->model()->index(0, 0)).left();
            auto row = common;
            // Blank entries fill the line up to the next section, and the first one with a text
            // begins that section. With 10 symbols at 7 to a line there would be 4 blanks.
            while (grid->model()->index(row, 0).data().toString().isEmpty())
                ++row;
            QCOMPARE(grid->visualRect(grid->model()->index(row, 0)).left(), left);
        }
        delete owner;
    }

    void scriptsTellHowToLeaveThem_data()
    {
        QTest::addColumn<Qt::KeyboardModifier>("modifier");
        QTest::addColumn<QString>("text");
        QTest::addColumn<bool>("isLeft");
        // The names of the rows are looked for in the description of the field, so they are part
        // of the test and must match its words.
        QTest::newRow("Tab") << Qt::NoModifier << "\t" << false;
        QTest::newRow("Ctrl+Tab") << Qt::ControlModifier << "" << true;
        QTest::newRow("Shift+Tab") << Qt::ShiftModifier << "" << true;
    }
    void scriptsTellHowToLeaveThem()
    {
        QFETCH(Qt::KeyboardModifier, modifier);
        auto& inspector = open(MenuItem("Item", ActionType::script));
        openTab(inspector, "脚本");
        PlaceholderTextView* script = nullptr;
        for (auto* area : inspector.findChildren<PlaceholderTextView*>()) {
            if (area->accessibleName() == "脚本内容")
                script = area;
        }
        QVERIFY(script);
        QVERIFY(script->accessibleDescription().contains(QTest::currentDataTag()));
        script->setFocus();
        // Qt reports Tab with Shift as a key of its own, Backtab.
        const auto isBack = modifier == Qt::ShiftModifier;
        QTest::keyClick(m_window->windowHandle(), isBack ? Qt::Key_Backtab : Qt::Key_Tab, modifier);
        QTEST(script->toPlainText(), "text");
        QTEST(!script->hasFocus(), "isLeft");
        openTab(inspector, "基本");
    }

    // No control comes twice, and as many are visited as can be reached, so each is visited
    // exactly once.
    void tabVisitsEachControlOnce()
    {
        auto& inspector = open(MenuItem("Item", ActionType::script));
        for (const auto& tab : tabsOf(inspector)) {
            openTab(inspector, tab);
            auto* area = qobject_cast<QScrollArea*>(
                inspector.findChild<QStackedWidget*>()->currentWidget());
            auto* tabs = inspector.findChild<SegmentedControl*>();
            tabs->setFocus(Qt::TabFocusReason);
            QList<QWidget*> visited;
            int lowest = 0;
            const auto goOn = [&] {
                auto* focused = m_window->focusWidget();
                // In the script a plain Tab is written into the text, so only Ctrl+Tab leads out
                // of it.
                const auto isScript = focused->accessibleName() == "脚本内容";
                QTest::keyClick(m_window->windowHandle(), Qt::Key_Tab,
                    isScript ? Qt::ControlModifier : Qt::NoModifier);
                // The round is over when the focus is back on the tabs, where it began.
                return m_window->focusWidget() != tabs;
            };
            while (goOn()) {
                auto* focused = m_window->focusWidget();
                QVERIFY2(!visited.contains(focused), qUtf8Printable(focused->accessibleName()));
                visited << focused;
                const QRect place(focused->mapTo(area->widget(), QPoint()), focused->size());
                // A control may stand beside the one before it but not wholly above it. After one
                // whose top is at 100, the next must end below 100.
                QVERIFY(place.bottom() > lowest);
                lowest = place.top();
                // The page must have scrolled along, so that the focused control is in view over
                // its full height.
                QVERIFY(!focused->visibleRegion().isEmpty());
                QCOMPARE(focused->visibleRegion().boundingRect().height(), focused->height());
            }
            int controls = 0;
            // Counts what Tab should reach: controls that are shown, enabled and willing to take
            // the focus from it.
            for (const auto* widget : area->widget()->findChildren<QWidget*>())
                controls += widget->isVisible() && widget->isEnabled()
                    && widget->focusPolicy() & Qt::TabFocus;
            QCOMPARE(visited.size(), controls);
        }
        openTab(inspector, "基本");
    }

private:
    // A plain square in one colour. The suffix of the file decides its format, and the result
    // tells whether it was written.
    static bool makePicture(const QString& file, const QColor& color = Qt::red)
    {
        QImage picture(32, 32, QImage::Format_RGB32);
        picture.fill(color);
        return picture.save(file);
    }

    /// A new item in a window as wide as the pane.
    QWidget& open(const MenuItem& item)
    {
        // The old window goes first, before the tree behind it is replaced.
        close();
        m_tree = std::make_shared<MenuDataSource>(item.menuLocation, *m_menus);
        m_tree->loadAllMenus();
        // Keeps the item as the tree returns it, with the id by which stored() finds its row.
        m_item = m_tree->addMenuItem(item, m_tree->parent(item)).value();
        m_forms.setDataSource(m_tree);
        m_forms.showMenuItem(m_item);
        const auto form = m_forms.inspectorToShow().value();
        // The view model hands out one of two kinds of form, for a context menu or for the status
        // bar, and each has its own window.
        if (const auto* viewModel = std::get_if<std::shared_ptr<MenuInspectorViewModel>>(&form))
            m_window = std::make_unique<MenuInspector>(*viewModel);
        else
            m_window = std::make_unique<StatusBarMenuInspector>(
                std::get<std::shared_ptr<StatusBarMenuInspectorViewModel>>(form));
        m_window->resize(280, 500);
        m_window->show();
        m_window->activateWindow();
        // The check leaves its function with an empty return, which this one can't do as it owes a
        // reference. It therefore stands in a function of its own.
        [&] { QVERIFY(QTest::qWaitForWindowActive(m_window.get())); }();
        return *m_window;
    }

    QWidget& openWithPatterns(const QStringList& patterns, const QString& matchType)
    {
        MenuItem item("Item", ActionType::script);
        item.fileMatchType = matchType;
        item.setFileMatchPatternList(patterns);
        auto& inspector = open(item);
        openTab(inspector, "显示");
        return inspector;
    }

    /// As the editor does when another row is clicked.
    void showOther()
    {
        // Taking the focus away ends the editing of the field while its item is still the one
        // shown.
        if (auto* focused = m_window->focusWidget())
            focused->clearFocus();
        m_forms.showMenuItem({});
    }

    // The window goes before the form it displays.
    void close()
    {
        m_window.reset();
        m_forms.clearInspector();
    }

    // Reads the row directly and not through the manager, so only what was really written counts.
    // Numbers come back as text, and "NULL" tells a missing value from an empty one.
    QString stored(const QString& column) const
    {
        return m_container->database().read([&](SQLite::Database& database) {
            auto row = Sql::statement(database,
                qUtf8Printable("SELECT " + column + " FROM menu_items WHERE id = ?"), *m_item.id);
            if (!row.executeStep() || row.getColumn(0).isNull())
                return QString("NULL");
            return QString::fromStdString(row.getColumn(0).getString());
        });
    }

    // Each member builds on those above it. Being destroyed in reverse, the window goes first and
    // the container last.
    std::unique_ptr<TestContainer> m_container;
    std::unique_ptr<MenuManager> m_menus;
    std::shared_ptr<MenuDataSource> m_tree;
    InspectorContainerViewModel m_forms;
    MenuItem m_item;
    std::unique_ptr<QWidget> m_window;
};

QTEST_MAIN(InspectorTest)
#include "InspectorTest.moc"
