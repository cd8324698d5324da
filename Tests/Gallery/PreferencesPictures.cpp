#include "Tests/Gallery/PreferencesPictures.h"

#include "Core/Data/AppPaths.h"
#include "Features/About/Controllers/AcknowledgmentsWindowController.h"
#include "Features/Preferences/CloudStorage.h"
#include "Features/Preferences/Controllers/PreferencesWindowController.h"
#include "Platform/Base/Files/CloudFolder.h"
#include "Tests/Gallery/WindowPictures.h"
#include "Tests/Support/Patience.h"

#include <QGuiApplication>
#include <QScreen>

void savePreferencesPictures(const QString& name, PreferencesWindowController& preferences)
{
    using Tab = PreferencesViewController;
    auto& window = preferences.window();
    const auto save = [&](Tab::TabIdentifier tab, const QString& picture) {
        // An open window would change its size little by little.
        window.hide();
        preferences.viewController().switchToTab(tab);
        window.show();
        savePicture(window, name + "preferences-" + picture + ".png");
    };
    save(Tab::General, "general");
    save(Tab::Advanced, "advanced");
    save(Tab::Permissions, "permissions");
    save(Tab::Diagnostics, "diagnostics");
    save(Tab::About, "about");

    const auto move = [&](QScreen* screen) {
        window.hide();
        window.setScreen(screen);
        window.move(screen->geometry().topLeft());
    };
    move(QGuiApplication::screens().last());
    save(Tab::Advanced, "advanced-small-screen");
    move(QGuiApplication::screens().first());

    const auto pick = [](const QString& folder) {
        CloudFolder::shared().pick(folder);
        comesTrue([&] { return CloudStorage::shared().isAvailable() == !folder.isEmpty(); });
    };
    pick({});
    save(Tab::Data, "data");
    pick(AppPaths::container());
    CloudStorage::shared().setAutoBackupEnabled(true);
    CloudStorage::shared().setLastBackupAt(QDateTime::currentDateTime().addDays(-9));
    save(Tab::Data, "data-late");
    CloudStorage::shared().setAutoBackupEnabled(false);
    CloudStorage::shared().setLastBackupAt(std::nullopt);

    AcknowledgmentsWindowController acknowledgments;
    acknowledgments.showWindow();
    savePicture(acknowledgments.window(), name + "acknowledgments.png");
}
