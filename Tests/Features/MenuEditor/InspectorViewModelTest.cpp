/*
 * Drives the inspector forms of the menu editor and checks what ends up in the database, what is
 * announced and what undo takes back. An edit goes from a form through the shared MenuDataSource
 * to the rows, and most tests read the row again afterwards instead of believing the form. Time
 * moves when a test advances the ManualClock, so pauses in typing are exact. Undo steps are parted
 * by sending the posted DeferredDelete events by hand, because a test doesn't return to the event
 * loop between two edits. Panels, alerts and the desktop are scripted, and answers have to be
 * queued before the call that asks.
 */
#include "Core/Actions/FileTemplateManager.h"
#include "Core/Data/AppDatabase.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/MenuTemplateManager.h"
#include "Features/MenuEditor/ViewModels/InspectorContainerViewModel.h"
#include "Platform/Base/Files/Files.h"
#include "Tests/Support/InstalledPlugin.h"
#include "Tests/Support/ManualClock.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/ScriptedDesktopServices.h"
#include "Tests/Support/ScriptedPanels.h"
#include "Tests/Support/TestContainer.h"

#include <algorithm>
#include <QDir>
#include <QInputMethodEvent>
#include <QLineEdit>
#include <QTest>
#include <SQLiteCpp/SQLiteCpp.h>

using namespace std::chrono_literals;

namespace {

/// An open form beside the menu that its item belongs to.
struct Editor {
    // Both rows are saved before the tree loads, so the tree knows them from the start. The items
    // are replaced by what save() returns, because stored() and the tests need their ids.
    Editor()
    {
        group = menus.save(MenuItem("Group", ActionType::submenu));
        item = menus.save(MenuItem("Item", ActionType::script));
        tree->loadAllMenus();
        container.setDataSource(tree);
    }

    // Shows an item as a click on its row would and hands out the resulting form. Whatever the
    // form before it had pending is flushed on the way, which several tests rely on. std::get
    // throws if the container shows another kind of inspector, so a wrong kind fails the test at
    // once.
    std::shared_ptr<MenuInspectorViewModel> open(const MenuItem& item)
    {
        container.showMenuItem(item);
        return std::get<std::shared_ptr<MenuInspectorViewModel>>(
            container.inspectorToShow().value());
    }
    // Asks the MenuManager and not the tree, so a change that stayed in memory doesn't pass for a
    // stored one. A row that is gone gives a default item, and a comparison then fails instead of
    // reading an empty optional.
    MenuItem stored() const { return menus.fetch(*item.id).value_or(MenuItem()); }
    void execute(const char* sql)
    {
        files.database().write([&](SQLite::Database& database) { database.exec(sql); });
    }

    // The order of these members matters: the manager is built on the database, the tree on the
    // manager and the container on the clock. They are destroyed in reverse, so nothing outlives
    // what it refers to.
    TestContainer files;
    MenuManager menus { files.database() };
    std::shared_ptr<MenuDataSource> tree
        = std::make_shared<MenuDataSource>(MenuLocation::context, menus);
    ManualClock clock;
    InspectorContainerViewModel container { clock };
    MenuItem group;
    MenuItem item;
};

using Change = std::function<void(Editor&, MenuItem& expected)>;

}
// QFETCH and addColumn need the type registered with Qt, and the macro has to stand outside the
// unnamed namespace because it specializes a template of Qt's.
Q_DECLARE_METATYPE(Change)

class InspectorViewModelTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    // Each row makes one change behind the back of an open form and makes the same change to the
    // expected item. The first row is the control: the form's own edit alone.
    void anOpenFormKeepsWhatOthersChange_data()
    {
        QTest::addColumn<Change>("change");
        QTest::newRow("nothing") << Change([](Editor&, MenuItem&) {});
        QTest::newRow("switched off") << Change([](Editor& editor, MenuItem& expected) {
            expected.enabled = false;
            editor.tree->updateMenuItem(expected);
        });
        // The group is empty, so the item becomes its first child with order 0.
        QTest::newRow("moved") << Change([](Editor& editor, MenuItem& expected) {
            expected.parentMenuId = editor.group.id;
            expected.sortOrder = 0;
            editor.tree->moveMenuItem(editor.item, editor.group, 0);
        });
        // This writes past the tree, so the tree has to load again before it can know of the new
        // icon.
        QTest::newRow("changed by a plugin") << Change([](Editor& editor, MenuItem& expected) {
            expected.iconPath = "star";
            editor.menus.save(expected);
            editor.tree->loadAllMenus();
        });
    }
    // A form holds a copy of the item from when it was opened. If it saved that whole copy, it
    // would undo what others changed since; it must write just the fields edited in it.
    void anOpenFormKeepsWhatOthersChange()
    {
        QFETCH(Change, change);
        Editor editor;
        const auto form = editor.open(editor.item);
        auto expected = editor.item;
        change(editor, expected);

        // Subscribed after the change, so the list holds what the form's own edit causes and
        // nothing else.
        QList<MenuItem> announced;
        DisposeBag bag;
        editor.container.menuItemChanged
            .subscribe([&](const MenuItem& item) { announced.append(item); })
            .disposedBy(bag);
        expected.title = "New title";
        // update() leaves the title pending; no save is asked for and the clock stands still.
        form->update(&MenuItem::title, expected.title);
        // The next form begins with what this one had.
        editor.open(editor.item);
        // The time of the save can't be foretold, so it is taken from the row before the two are
        // compared.
        expected.updatedAt = editor.stored().updatedAt;
        QCOMPARE(editor.stored(), expected);
        QCOMPARE(announced, QList { expected });
        QCOMPARE(editor.open(editor.item)->formData.value(), expected);
        // Opening the item once more with nothing pending must not save or announce it again.
        QCOMPARE(announced.size(), 1);
    }

    // A title follows the chosen folder as long as it is a generated one. With "复制到...", choosing
    // "/srv/Class 7" gives "复制到Class 7", and the next folder replaces that in turn.
    void itemsWithoutANameAreCalledAfterTheirFolder()
    {
        Editor editor;
        const auto form = editor.open(editor.item);
        // Returns the stored title, so each comparison also shows that choosing a folder saves
        // without a further call.
        const auto title = [&](const QString& folder) {
            form->chooseTargetFolder(folder);
            return editor.stored().title;
        };
        form->update(&MenuItem::actionType, ActionType::copyTo);
        form->updateAndSave(&MenuItem::title, "复制到...");
        QCOMPARE(title("/srv/Class 7"), "复制到Class 7");
        // The slash at the end must not leave an empty folder name.
        QCOMPARE(title("/srv/Class 9/"), "复制到Class 9");
        QCOMPARE(title(QDir::homePath()), "复制到" + QDir::home().dirName());
        QCOMPARE(title("/srv/Class 9"), "复制到Class 9");
        // A title that isn't made from the folder's name is the user's own and stays.
        form->updateAndSave(&MenuItem::title, "Hand out");
        QCOMPARE(title("/srv/Class 7"), "Hand out");
        // What counts is that it was typed, not how it reads: this text equals a generated title,
        // yet the next folder leaves it alone.
        form->typeTitle("复制到Class 7");
        QCOMPARE(title("/srv/Class 9"), "复制到Class 7");
        // The folder has another name than the program's own title for it.
        const auto library = MenuTemplateManager::shared().fetchAll();
        const auto supplied = std::ranges::find(
            library, "复制到下载", [](const auto& menuTemplate) { return menuTemplate->title; });
        // Guards the dereferences below, should the library have no template of that title.
        QVERIFY(supplied != library.end());
        // The title supplied with the item's template counts as generated too. The target is still
        // "/srv/Class 9" here, so comparing the title with the folder's name wouldn't be enough to
        // tell.
        form->update(&MenuItem::templateId, (*supplied)->id);
        form->updateAndSave(&MenuItem::title, (*supplied)->title);
        QCOMPARE(title("/srv/Class 8"), "复制到Class 8");
    }

    // The form outlives its row. A late save must not insert the item again, and showing the old
    // copy must not bring it back either.
    void aDeletedItemStaysDeleted()
    {
        Editor editor;
        const auto form = editor.open(editor.item);
        editor.tree->removeMenuItem(editor.item);
        form->updateAndSave(&MenuItem::title, "Too late");
        QVERIFY(!editor.menus.fetch(*editor.item.id));
        editor.container.showMenuItem(editor.item);
        QCOMPARE(editor.container.inspectorToShow().value().index(), 0u);
    }

    // A save that the database refuses must lose nothing: the text is kept for the item, tried
    // again at later occasions and stored once writing works.
    void aRefusedTitleIsSavedLater()
    {
        Editor editor;
        int failures = 0;
        editor.tree->setWriteFailureHandler([&](auto&&...) { ++failures; });
        // The trigger aborts every UPDATE of the table, while reading goes on as usual. That makes
        // a full disk repeatable.
        editor.execute("CREATE TRIGGER refuse BEFORE UPDATE ON menu_items "
                       "BEGIN SELECT RAISE(ABORT, 'disk full'); END");
        const auto form = editor.open(editor.item);
        form->updateAndSave(&MenuItem::title, "Refused");
        QCOMPARE(failures, 1);
        QCOMPARE(editor.stored().title, "Item");
        // A refused change must not leave a step that would take back something that never
        // happened.
        QVERIFY(!editor.tree->undoManager().canUndo());

        // What was typed waits for the item to be shown again.
        editor.open(editor.group);
        QCOMPARE(editor.open(editor.item)->formData.value().title, "Refused");
        // Going to the group and back costs one more attempt, which makes two. Leaving the item
        // again below makes three.
        QCOMPARE(failures, 2);

        editor.open(editor.group);
        QCOMPARE(failures, 3);
        QVERIFY(editor.container.hasUnsavedEdits());
        editor.execute("DROP TRIGGER refuse");
        // With the trigger gone the kept title goes in without the item being shown, and the count
        // of failures stays at three.
        editor.container.flushPendingEdits();
        QCOMPARE(editor.stored().title, "Refused");
        QVERIFY(!editor.container.hasUnsavedEdits());
        QCOMPARE(failures, 3);
    }

    // The preview waits for a pause of 50 ms in the typing and then shows the latest title once.
    // Nothing is stored by it.
    void theMenuFollowsTheTyping()
    {
        Editor editor;
        QStringList seen;
        DisposeBag bag;
        editor.container.menuItemPreview
            .subscribe([&](const MenuItem& item) { seen.append(item.title); })
            .disposedBy(bag);
        const auto form = editor.open(editor.item);
        editor.clock.advance(1s);
        // Opening a form is no edit, so even a long wait brings no preview.
        QCOMPARE(seen, QStringList());
        // Each letter starts the wait anew. They come at 0, 49 and 98 ms, so at 147 ms nothing has
        // been shown yet, and the one millisecond after the loop brings "Typ".
        for (const auto* text : { "T", "Ty", "Typ" }) {
            form->update(&MenuItem::title, text);
            editor.clock.advance(49ms);
        }
        editor.clock.advance(1ms);
        QCOMPARE(seen, QStringList("Typ"));

        // A form that has gone is silent, and what it still reports isn't stored.
        form->update(&MenuItem::title, "Type");
        editor.container.clearInspector();
        form->saveFormData();
        editor.clock.advance(1s);
        QCOMPARE(seen, QStringList("Typ"));
        // Clearing the inspector drops the pending title, unlike showing an item, which flushes
        // it.
        QCOMPARE(editor.stored().title, "Item");
    }

    // A pause in typing stores the text and makes one undo step, so undo goes back pause by pause
    // and not letter by letter. Switches saved at once are steps of their own.
    void typingIsStoredAndUndoneInPauses()
    {
        Editor editor;
        int failures = 0;
        editor.tree->setWriteFailureHandler([&](auto&&...) { ++failures; });
        auto& undo = editor.tree->undoManager();
        const auto form = editor.open(editor.item);
        // Sends the deferred deletions that a return to the event loop would carry out. This
        // closes the current undo step; without it all edits of the test would be taken back
        // together.
        const auto endClick
            = [] { QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete); };
        // One burst of typing: an update without a save, a pause long enough to store it, and the
        // end of the undo step.
        const auto type = [&](const QString& script) {
            form->update(&MenuItem::scriptContent, script);
            editor.clock.advance(1s);
            endClick();
        };
        form->updateAndSave(&MenuItem::title, "Count");
        endClick();
        QLineEdit field;
        // An input method is still composing "hang", so the text isn't final and the pause must
        // not store it. The line edit has no tie to the form, so the form must heed the events
        // themselves.
        QInputMethodEvent composing("hang", {});
        QCoreApplication::sendEvent(&field, &composing);
        type("字");
        QVERIFY(!editor.stored().scriptContent);
        // An event without preedit text ends the composing, and pauses store again.
        QInputMethodEvent chosen;
        QCoreApplication::sendEvent(&field, &chosen);
        for (const auto* script : { "wc", "wc -l", "wc -l *" }) {
            type(script);
            QCOMPARE(editor.stored().scriptContent, script);
        }
        // All is stored already, so this adds no step. The undos below would be one off if it did.
        form->saveFormData();
        for (bool MenuItem::*field :
            std::initializer_list<bool MenuItem::*> { &MenuItem::enabled, &MenuItem::showIcon }) {
            form->updateAndSave(field, false);
            endClick();
        }

        // Six steps lie on the stack: the title, three scripts and two switches. Five undos take
        // back the icon, the enabling and the scripts in turn, and leave the title "Count".
        undo.undo();
        QVERIFY(editor.stored().showIcon && !editor.stored().enabled);
        undo.undo();
        QVERIFY(editor.stored().enabled);
        QCOMPARE(editor.stored().scriptContent, "wc -l *");
        undo.undo();
        QCOMPARE(editor.stored().scriptContent, "wc -l");
        undo.undo();
        undo.undo();
        // The step before "wc" has no script at all, which shows that the character typed while
        // composing never became a step.
        QVERIFY(!editor.stored().scriptContent);
        QCOMPARE(editor.stored().title, "Count");
        undo.redo();
        QCOMPARE(editor.stored().scriptContent, "wc");

        // One message for a full disk, not one for each pause.
        editor.execute("CREATE TRIGGER refuse BEFORE UPDATE ON menu_items "
                       "BEGIN SELECT RAISE(ABORT, 'disk full'); END");
        type("wc -c");
        type("wc -c *");
        QCOMPARE(failures, 1);
        editor.execute("DROP TRIGGER refuse");
        // The form kept the latest text through both refusals, so a plain save is enough once
        // writing works.
        form->saveFormData();
        QCOMPARE(editor.stored().scriptContent, "wc -c *");
    }

    // Text that is cleared before a pause could store it would be lost to undo, since the row
    // looks the same before and after. Clearing must therefore store the text first, as a step of
    // its own.
    void whatIsDeletedBeforeAPauseComesBack()
    {
        Editor editor;
        const auto form = editor.open(editor.item);
        form->update(&MenuItem::scriptContent, "w");
        form->update(&MenuItem::scriptContent, "wc -l");
        form->update(&MenuItem::scriptContent, std::nullopt);
        // Parts the storing of "wc -l" from its removal. In one step, undo would go back to no
        // script.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        form->saveFormData();
        QVERIFY(!editor.stored().scriptContent);
        editor.tree->undoManager().undo();
        QCOMPARE(editor.stored().scriptContent, "wc -l");
    }

    // Type and path of an icon belong together. Announcing the type alone would show a built-in
    // icon with the path of a picture.
    void aNewIconIsStoredInOneStep()
    {
        Editor editor;
        const auto form = editor.open(editor.item);
        form->update(&MenuItem::iconType, IconType::user);
        form->updateAndSave(&MenuItem::iconPath, "picture.png");
        QStringList icons;
        DisposeBag bag;
        form->menuItemChanged
            .subscribe([&](const MenuItem& item) { icons << item.iconPath.value_or("-"); })
            .disposedBy(bag);
        // An announcement here would put "picture.png" in the list before "folder".
        form->update(&MenuItem::iconType, IconType::builtin);
        form->updateAndSave(&MenuItem::iconPath, "folder");
        QCOMPARE(icons, QStringList("folder"));
    }

    // The letters stand in the order in which the test asks. A new file is "r" for the rules, "e"
    // for execution and "n" from the context form, but just "e" in the status bar, whose form has
    // no rules and isn't asked about new files.
    void whatAFormShows_data()
    {
        QTest::addColumn<QString>("actionType");
        // Letters: rules, execution, script, target path, plugin, new file.
        QTest::addColumn<QString>("context");
        QTest::addColumn<QString>("contextName");
        QTest::addColumn<QString>("statusBar");
        QTest::addColumn<QString>("statusBarName");
        QTest::newRow("new file") << "new_file"
                                  << "ren"
                                  << "新建文件"
                                  << "e"
                                  << "new_file";
        QTest::newRow("folder") << "open_folder"
                                << "ret"
                                << "打开文件夹"
                                << "et"
                                << "打开文件夹";
        // Copying needs a target path in the context menu but not in the status bar, where the
        // type has no display name and appears as it is stored.
        QTest::newRow("copy") << "copy_to"
                              << "ret"
                              << "复制到"
                              << "e"
                              << "copy_to";
        QTest::newRow("script") << "script"
                                << "res"
                                << "脚本"
                                << "es"
                                << "脚本";
        QTest::newRow("plugin") << "plugin"
                                << "rep"
                                << "插件菜单"
                                << "ep"
                                << "插件菜单";
        QTest::newRow("submenu") << "submenu"
                                 << ""
                                 << "子菜单"
                                 << ""
                                 << "子菜单";
        QTest::newRow("separator") << "separator"
                                   << ""
                                   << "分隔符"
                                   << ""
                                   << "分隔符";
        // Types are compared with their case, so "Script" is unknown to both forms. It isn't taken
        // for a script, and its raw text serves as the name.
        QTest::newRow("of a newer version") << "Script"
                                            << "re"
                                            << "Script"
                                            << "e"
                                            << "Script";
    }
    void whatAFormShows()
    {
        QFETCH(QString, actionType);
        const MenuItem item("Title", actionType);
        // The forms get no tree, because they are asked questions and nothing is saved.
        const MenuInspectorViewModel context(item, {});
        const StatusBarMenuInspectorViewModel statusBar(item, {});
        const auto common = [](const InspectorViewModel& form) {
            QString shown;
            shown += form.showsExecutionTab() ? "e" : "";
            shown += form.isScript() ? "s" : "";
            shown += form.needsTargetPath() ? "t" : "";
            shown += form.isPlugin() ? "p" : "";
            return shown;
        };
        // QTEST compares with the column named last, so one row of data serves both forms.
        QTEST((context.showsRulesTab() ? "r" : "") + common(context)
                + (context.isNewFile() ? "n" : ""),
            "context");
        QTEST(context.actionTypeDisplayName(), "contextName");
        QTEST(common(statusBar), "statusBar");
        QTEST(statusBar.actionTypeDisplayName(), "statusBarName");
    }

    // A form tells a plugin that is switched off from one that isn't installed. The first gives
    // its name and a reason.
    void aPluginThatCantRun()
    {
        InstalledPlugin installed("com.example.form");
        installed.setEnabled(false);
        MenuItem item("Title", ActionType::plugin);
        item.pluginId = installed.plugin.id;
        const MenuInspectorViewModel form(item, {});
        QCOMPARE(form.pluginName(), installed.plugin.localizedName());
        QCOMPARE(form.pluginDisabledReason(), "插件已禁用，请先在插件管理中启用该插件");
        // A plugin that isn't there doesn't count as disabled.
        item.pluginId = "com.example.missing";
        QVERIFY(!MenuInspectorViewModel(item, {}).isPluginDisabled());
    }

    // An extension is trimmed, put in lower case and freed of its dot, so " .TXT " becomes "txt".
    // Duplicates are found after that: ".PNG" equals the "png" already there.
    void patterns_data()
    {
        QTest::addColumn<QString>("matchType");
        QTest::addColumn<QString>("pattern");
        QTest::addColumn<QStringList>("patterns");
        QTest::newRow("extension") << "extension"
                                   << " .TXT " << QStringList { "png", "txt" };
        QTest::newRow("there already") << "extension"
                                       << ".PNG" << QStringList { "png" };
        // In an expression the leading dot and the case have a meaning, so just the outer white
        // space goes.
        QTest::newRow("regular expression") << "regex"
                                            << " .*\\.LOG " << QStringList { "png", ".*\\.LOG" };
        QTest::newRow("white space") << "regex"
                                     << " \n"
                                     << QStringList { "png" };
    }
    void patterns()
    {
        QFETCH(QString, matchType);
        QFETCH(QString, pattern);
        QFETCH(QStringList, patterns);
        Editor editor;
        auto item = editor.item;
        // Files and folders get the same settings, so one row checks both lists.
        item.fileMatchType = item.folderMatchType = matchType;
        item.fileMatchPatterns = item.folderMatchPatterns = R"(["png"])";
        editor.tree->updateMenuItem(item);
        const auto form = editor.open(item);
        form->addFilePattern(pattern);
        form->addFolderPattern(pattern);
        QCOMPARE(editor.stored().fileMatchPatternList(), patterns);
        QCOMPARE(editor.stored().folderMatchPatternList(), patterns);
        // Positions outside the list are ignored, whether too large or negative. Of the three
        // calls one has an effect: the file list loses its first entry, "png".
        form->removeFilePattern(5);
        form->removeFilePattern(0);
        form->removeFolderPattern(-1);
        QCOMPARE(editor.stored().fileMatchPatternList(), patterns.mid(1));
        QCOMPARE(editor.stored().folderMatchPatternList(), patterns);
    }

    // Choosing an application replaces the icon when the application brings one, and otherwise
    // leaves the icon's type as it was.
    void theIconOfAChosenApplication()
    {
        Editor editor;
        const auto form = editor.open(editor.item);
        form->applyOpenWithApp(OpenType::appPath, "/opt/app.desktop", std::nullopt);
        QCOMPARE(editor.stored().iconType, editor.item.iconType);
        // No target is given this time, so none may be left in the row, while the way of opening
        // still reads "app_path".
        form->applyOpenWithApp(std::nullopt, std::nullopt, "icons/app.png");
        QCOMPARE(editor.stored().iconType, "user");
        QCOMPARE(editor.stored().iconPath, "icons/app.png");
        QCOMPARE(editor.stored().openType, "app_path");
        QVERIFY(!editor.stored().actionTarget);
    }

    // Follows a template through choosing, importing, deleting and undo. The item here was never
    // saved, so the checks look at formData and at the files.
    void newFileTemplates()
    {
        Editor editor;
        const auto dataHome = qgetenv("XDG_DATA_HOME");
        // QCOMPARE returns from the test when it fails, so the variable is put back by a guard. It
        // points into the test's own folder, which keeps templates and trash there.
        const auto restore = qScopeGuard([&] { qputenv("XDG_DATA_HOME", dataHome); });
        qputenv("XDG_DATA_HOME", editor.files.path("data").toUtf8());
        ScriptedAlerts alerts;
        ScriptedFilePanels panels;
        QWidget owner;
        const auto form = std::make_shared<MenuInspectorViewModel>(
            MenuItem("Title", ActionType::newFile), editor.tree);
        const auto templates = [&] { return form->availableTemplates.value(); };
        const auto builtin = templates();
        QVERIFY(!builtin.isEmpty());
        RecordingWorkspace workspace;
        // The files under /t aren't made by this test; the names alone settle title and icon.
        const auto look = [&](const QString& file) {
            form->useTemplate(file);
            const auto item = form->formData.value();
            return QStringList { item.title, item.iconType.value_or("-"),
                item.iconPath.value_or("-") };
        };
        // This is the standing title of a new file, so a template may replace it. A known template
        // brings its own title, another one the name of its file without the extension.
        form->update(&MenuItem::title, "新建文件");
        QCOMPARE(look("/t/Markdown.md"), QStringList({ "Markdown 文档", "builtin", "md" }));
        QCOMPARE(look("/t/Letter.odt"), QStringList({ "Letter", "builtin", "NewFile" }));
        // A year is no number that a copy has got.
        QCOMPARE(look("/t/Report 2026.odt").first(), "Report 2026");
        // Title and icon are the user's own now, so choosing a template must leave both.
        form->update(&MenuItem::iconPath, "Folder");
        form->update(&MenuItem::title, "Report");
        QCOMPARE(look("/t/Excel.xlsx"), QStringList({ "Report", "builtin", "Folder" }));
        form->useTemplate(builtin.first());
        // For a built-in template the folder is opened; an imported one, below, is revealed in it.
        form->showTemplatesFolder();
        QCOMPARE(workspace.lastCall(), "open " + AppPaths::templatesDirectory());

        const auto source = editor.files.path("Letter.odt");
        Files::createFile(source, "Dear");
        // No file has been queued in the panel, so nothing is imported.
        form->importTemplate(&owner);
        QCOMPARE(templates(), builtin);
        panels.chooseNext({ source });
        form->importTemplate(&owner);
        // Importing ends after the call has returned, so the comparison is repeated until it holds
        // or time runs out.
        QTRY_COMPARE(templates().size(), builtin.size() + 1);
        const auto imported = templates().last();
        QCOMPARE(imported, AppPaths::templatesDirectory() + "/Letter.odt");
        QCOMPARE(form->formData.value().actionTarget, "Letter.odt");
        form->showTemplatesFolder();
        QCOMPARE(workspace.lastCall(), "reveal " + imported);

        panels.chooseNext({ editor.files.path("missing") });
        alerts.answerNext("确定");
        form->importTemplate(&owner);
        QTRY_COMPARE(alerts.lastMessage(), "导入失败");
        alerts.answerNext("确定");
        // The first template is a built-in one. It can't be deleted, and a message says so.
        form->deleteTemplate(0, &owner);
        QCOMPARE(alerts.lastMessage(), "无法删除");
        QCOMPARE(templates().size(), builtin.size() + 1);

        const int last = int(builtin.size());
        alerts.answerNext("取消");
        form->deleteTemplate(last, &owner);
        QVERIFY(Files::exists(imported));
        // A plain file where the trash folder should be makes the deletion fail. Two answers are
        // queued: one for the question and one for the message about the failure.
        const auto trash = editor.files.path("data/Trash");
        Files::makeFolder(QFileInfo(trash).path());
        Files::createFile(trash, "no folder");
        alerts.answerNext("删除");
        alerts.answerNext("确定");
        form->deleteTemplate(last, &owner);
        QTRY_COMPARE(alerts.asked().last().detail, "「Trash」已经存在。");
        Files::remove(trash);
        alerts.answerNext("删除");
        form->deleteTemplate(last, &owner);
        QTRY_COMPARE(templates(), builtin);
        QVERIFY(!Files::exists(imported));
        // The user may have no other copy.
        const auto trashed = editor.files.path("data/Trash/files/Letter.odt");
        QCOMPARE(Files::contents(trashed), "Dear");
        auto& undoManager = editor.tree->undoManager();
        // Undo brings the file back out of the trash, and redo puts it there again.
        undoManager.undo();
        QCOMPARE(Files::contents(imported), "Dear");
        undoManager.redo();
        QCOMPARE(Files::contents(trashed), "Dear");
        // The list ends before this position now, so no question is asked. The six alerts are the
        // failed import, the refused deletion, the three questions and the blocked trash.
        form->deleteTemplate(last, &owner);
        QCOMPARE(alerts.asked().size(), 6);

        // The same again, another of that name, and one that would replace a built-in template.
        const auto namesake = editor.files.path("other/Letter.odt");
        const auto text = editor.files.path("Text.txt");
        Files::makeFolder(editor.files.path("other"));
        Files::createFile(namesake, "Hello");
        Files::createFile(text, "Hello");
        // Importing the same content again reuses "Letter.odt". Other content under that name
        // becomes "Letter 2.odt", and "Text.txt" gives way to the built-in one as "Text 2.txt".
        for (const auto& [file, name] : { std::pair(source, "Letter.odt"), { source, "Letter.odt" },
                 { namesake, "Letter 2.odt" }, { text, "Text 2.txt" } }) {
            panels.chooseNext({ file });
            // Emptied first, because the second import ends with the same name and the wait would
            // otherwise pass before it is done.
            form->update(&MenuItem::actionTarget, "");
            form->importTemplate(&owner);
            QTRY_COMPARE(form->formData.value().actionTarget, name);
        }
        // The next year's letterhead.
        form->formData.change([](MenuItem& item) {
            item.title = "Letter";
            item.actionTarget = "Letter.odt";
        });
        panels.chooseNext({ namesake });
        form->importTemplate(&owner);
        QTRY_COMPARE(form->formData.value().actionTarget.value_or(QString()), "Letter 2.odt");
        // The number is part of the file's name and not of the title. The title still counts as
        // the template's, so the next choice replaces it with "Minutes".
        QCOMPARE(form->formData.value().title, "Letter");
        form->useTemplate("/t/Minutes.odt");
        QCOMPARE(form->formData.value().title, "Minutes");
        // The built-in "Text.txt" has a title of its own.
        panels.chooseNext({ text });
        form->importTemplate(&owner);
        QTRY_COMPARE(form->formData.value().actionTarget.value_or(QString()), "Text 2.txt");
        QCOMPARE(form->formData.value().title, "Text");
        form->useTemplate("/t/Minutes.odt");
        QCOMPARE(form->formData.value().title, "Minutes");

        // A link is imported under its own name, and its content can still be read after the
        // source is gone.
        const auto link = editor.files.path("Link.odt");
        Files::makeLink(link, "Letter.odt");
        panels.chooseNext({ link });
        form->importTemplate(&owner);
        QTRY_COMPARE(form->formData.value().actionTarget, "Link.odt");
        Files::remove(source);
        QCOMPARE(Files::contents(AppPaths::templatesDirectory() + "/Link.odt"), "Dear");
    }

    // The form is closed while the import is still under way. The result must reach the stored
    // item all the same, together with the extension, dot included.
    void importedTemplateOfAnItemThatWasLeft()
    {
        Editor editor;
        ScriptedFilePanels panels;
        QWidget owner;
        auto item = editor.item;
        item.actionType = ActionType::newFile;
        editor.tree->updateMenuItem(item);
        const auto form = editor.open(item);
        const auto source = editor.files.path("Letter.odt");
        Files::createFile(source, "Dear");
        panels.chooseNext({ source });
        form->importTemplate(&owner);
        form->close();
        QTRY_COMPARE(editor.stored().actionTarget, "Letter.odt");
        QCOMPARE(editor.stored().fileExtension, ".odt");
    }
};

// The macro makes the application object that widgets and posted events need. The moc output is
// included because the Q_OBJECT class is declared in this source file.
QTEST_MAIN(InspectorViewModelTest)
#include "InspectorViewModelTest.moc"
