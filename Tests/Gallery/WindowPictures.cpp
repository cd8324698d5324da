#include "Tests/Gallery/WindowPictures.h"

#include "App/AppDelegate.h"
#include "App/MainWindowController.h"
#include "Core/Updates/UpdateWindow.h"
#include "Features/MenuEditor/Controllers/OnboardingGuide.h"
#include "Features/Preferences/Controllers/PreferencesWindowController.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Tests/Gallery/DesignerPictures.h"
#include "Tests/Gallery/DialogPictures.h"
#include "Tests/Gallery/EditorPictures.h"
#include "Tests/Gallery/FormPictures.h"
#include "Tests/Gallery/InspectorPictures.h"
#include "Tests/Gallery/MenuPictures.h"
#include "Tests/Gallery/PluginPictures.h"
#include "Tests/Gallery/PreferencesPictures.h"

#include <QApplication>
#include <QMenuBar>

void savePicture(QWidget& window, const QString& path)
{
    // New colours and sizes settle over several rounds.
    for (int round = 0; round < 5; ++round)
        QApplication::processEvents();
    if (lookAtWindow)
        lookAtWindow(window, path);
    else
        window.grab().save(path);
}

QList<QPointer<QWidget>> presentWindows()
{
    const auto windows = QApplication::topLevelWidgets();
    return { windows.begin(), windows.end() };
}

void saveWindowPictures(const QString& prefix)
{
    Appearance::shared().install();
    // The tour would lie over all pictures.
    UserDefaults::standard().setValue(OnboardingGuide::hasShownKey, true);
    PluginPictures plugins;
    AppDelegate delegate({});
    delegate.setupMainMenu();
    auto& mainWindow = delegate.mainWindowController();
    auto& preferences = delegate.preferencesWindowController();
    mainWindow.showWindow();
    preferences.window().show();
    const auto menus = mainWindow.window().menuBar()->actions();
    // The first entry opens the About panel.
    menus.first()->menu()->actions().first()->trigger();

    GlobalQueue::post([] {
        Alert {
            .message = localized("数据库错误"),
            .detail = localized("数据库文件已损坏。"),
            .style = Alert::Style::Critical,
            .buttons = { localized("退出") }
        }.ask();
    });

    UpdateWindow update;
    const QString notes = Bundle::preferredLanguage() == "zh"
        ? "新文件菜单打开得更快。"
        : "The menu for new files opens faster.";
    auto schemes = QList { ColorScheme::Light, ColorScheme::Dark };
    if (lookAtWindow)
        schemes.removeLast();
    for (const auto scheme : schemes) {
        Appearance::shared().setScheme(scheme);
        const auto name = prefix + (scheme == ColorScheme::Dark ? "-dark-" : "-light-");

        for (const auto tab : { MainTabViewController::StatusBarMenu,
                 MainTabViewController::PluginManager, MainTabViewController::ContextMenu }) {
            mainWindow.switchTab(tab);
            savePicture(mainWindow.window(), name + "main-" + QString::number(tab) + ".png");
        }
        saveEditorPictures(name, mainWindow);
        saveDesignerPictures(name, mainWindow);
        plugins.save(name);
        savePreferencesPictures(name, preferences);
        update.showUpdate({ .update = { .version = "2.2.0" }, .notes = notes }, "2.1.2");
        update.show();
        savePicture(update, name + "update.png");
        update.showProgress(0.4);
        savePicture(update, name + "update-download.png");
        update.hide();
        saveDialogPictures(name);
        saveFormPictures(name);
        savePanelPictures(name);
        saveInspectorPictures(name);
        saveOverlayPictures(name);
        for (auto* menu : menus) {
            menu->menu()->popup({ 40, 40 });
            savePicture(
                *menu->menu(), name + "menu-" + QString::number(menus.indexOf(menu)) + ".png");
            menu->menu()->hide();
        }
        // These have no controls to look at.
        if (!lookAtWindow)
            saveMenuPictures(name);
        for (const auto& window : presentWindows()) {
            if (!window || window->windowType() != Qt::Dialog || !window->isVisible())
                continue;
            const auto isAlert = window->objectName() == QLatin1String(Alert::windowName);
            savePicture(*window, name + (isAlert ? "alert.png" : "about.png"));
        }
    }
}
