/*
 * Looks up a stored context-menu entry by its title, runs it on one file and expects the file to
 * become executable.
 */
#include "Core/Data/MenuManager.h"
#include "Tests/Support/ActionRunner.h"

#include <QFileInfo>
#include <QTest>

class FirstStartTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    /// From an empty container over the stored menu to a changed file.
    void factoryScriptRuns()
    {
        ActionRunner runner;
        const auto& menus = MenuManager::shared();
        std::optional<MenuItem> makeExecutable;
        for (const auto& group : menus.fetchTopLevel(MenuLocation::context)) {
            for (const auto& item : menus.fetchSubmenu(*group.id)) {
                if (item.title == "加可执行权限")
                    makeExecutable = item;
            }
        }
        QVERIFY(makeExecutable);

        // A leading dash looks like an option, and spaces and an apostrophe have a meaning in a
        // shell, so the script must pass this name on unchanged.
        const auto file = runner.file("-a script's name");
        QVERIFY(!QFileInfo(file).isExecutable());
        runner.run(*makeExecutable, { file }).value();
        QVERIFY(QFileInfo(file).isExecutable());
    }
};

QTEST_MAIN(FirstStartTest)
#include "FirstStartTest.moc"
