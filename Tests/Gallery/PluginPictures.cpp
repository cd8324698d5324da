#include "Tests/Gallery/PluginPictures.h"

#include "Common/Views/ProgressHUD.h"
#include "Common/Views/SearchField.h"
#include "Common/Views/SegmentedControl.h"
#include "Core/PluginHost/PluginManager.h"
#include "Features/PluginManager/Controllers/PluginManagerSplitViewController.h"
#include "Features/PluginManager/Controllers/PluginSettingsWindow.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Values/Json.h"
#include "Tests/Gallery/WindowPictures.h"
#include "Tests/Support/Background.h"
#include "Tests/Support/PluginSource.h"
#include "Tests/Support/ScriptedPanels.h"
#include "Tests/Support/UserActs.h"

#include <QApplication>
#include <QListWidget>
#include <QStackedWidget>
#include <QTest>

namespace {

const QString counterId = "com.example.counter";
const QString trustedId = "com.example.trusted";

Value textField(const QString& key, const QString& label)
{
    return Value::dictionary({ { "key", key }, { "type", "text" }, { "label", label } });
}

void waitUntil(const std::function<bool()>& isTrue)
{
    if (!QTest::qWaitFor(isTrue, 10'000))
        qWarning("The plugin manager isn't as the picture wants it");
}

void install(const PluginSource& source)
{
    inBackground([&] { return PluginManager::shared().installPlugin(source.folder()); });
}

void showAllPlugins(const QWidget& window)
{
    const auto row = PluginDisplayCategory::allCases().indexOf(PluginDisplayCategory::All);
    window.findChild<QListWidget*>()->setCurrentRow(int(row));
}

void saveStoreFailure(const QString& file)
{
    PluginStoreService nobody({ .baseURL = "http://127.0.0.1:1" });
    const Substitute<PluginStoreService> substitute(nobody);
    PluginManagerSplitViewController manager;
    auto& window = *manager.view();
    auto& list = manager.list().viewModel();
    window.resize(960, 540);
    window.show();
    showAllPlugins(window);
    waitUntil([&] { return list.storeLoadingState.value().kind == StoreLoadingState::Error; });
    savePicture(window, file);
}

}

PluginPictures::PluginPictures()
{
    PluginSource counter(counterId);
    counter.set("name", "Word Counter · 统计字数");
    counter.set("author", "Example & Sons");
    counter.set("description", "Counts the words of the selected texts. 统计所选文本的字数。");
    counter.set("type", "resident");
    counter.set("permissions", Value::list({ "file", "clipboard", "shell", "applescript" }));
    counter.set("settings",
        Value::dictionary({ { "title", "Word Counter" },
            { "fields", Value::list({ textField("name", "Name"), textField("to", "To") }) } }));
    install(counter);
    PluginSource trusted(trustedId);
    trusted.set("name", "Trusted");
    trusted.set("permissions", Value::list({ "*" }));
    install(trusted);

    const auto listing = [](const QString& name, const QString& description) {
        return Value::dictionary({ { "name", name }, { "description", description } });
    };
    auto later = listing("Later", "For a newer version");
    later.insert("min_engine_version", "99");
    auto newCounter = listing("Word Counter", "Counts words");
    newCounter.insert("version", "1.1.0");
    newCounter.insert("changelog", "Counts faster.\nLeaves out the marks of Markdown. 更快。");
    const auto store = Value::dictionary({ { "com.example.later", later },
        { "com.example.resizer", listing("Resizer", "Makes pictures smaller") },
        { counterId, newCounter } });
    Files::replaceContents(m_offered.filePath("store.json"), Json::text(store).toUtf8());
}

void PluginPictures::save(const QString& prefix)
{
    PluginManagerSplitViewController manager;
    auto& window = *manager.view();
    auto& list = manager.list().viewModel();
    const auto picture
        = [&](const QString& name) { savePicture(window, prefix + "plugins-" + name + ".png"); };
    const auto isLoaded = [&] {
        const auto item = list.displayItem(counterId);
        return item && item->hasUpdate()
            && list.storeLoadingState.value().kind == StoreLoadingState::Loaded;
    };
    window.resize(1000, 600);
    window.show();
    waitUntil(isLoaded);

    const std::array<const char*, 3> tabs { "overview", "permissions", "menus" };
    auto* control = manager.detail().view()->findChild<SegmentedControl*>();
    for (const auto& id : { counterId, trustedId }) {
        manager.selectPlugin(id);
        waitUntil([&] {
            return list.selectedItem.value()->signatureResult.kind
                != PluginSignatureResult::Pending;
        });
        for (size_t tab = 0; tab < tabs.size(); ++tab) {
            control->setCurrentIndex(int(tab));
            picture(id.section('.', -1) + '-' + tabs[tab]);
        }
    }
    control->setCurrentIndex(0);
    showAllPlugins(window);
    list.itemSelected.send(1);
    window.resize(960, 540);
    picture("store");

    auto* search = manager.list().view()->findChild<SearchField*>();
    search->setText("xyz");
    waitUntil([&] { return list.filteredItems.value().isEmpty(); });
    picture("no-match");
    search->clear();
    waitUntil([&] { return !list.filteredItems.value().isEmpty(); });

    for (const auto* permission : { "shell", "*" }) {
        PluginSource source("com.example.asking");
        source.set("permissions", Value::list({ permission }));
        ScriptedFilePanels panels;
        panels.chooseNext({ source.folder() });
        list.installFromFileTapped.send({});
        QWidget* alert = nullptr;
        waitUntil([&] {
            alert = window.findChild<QWidget*>(QLatin1String(Alert::windowName));
            return alert && alert->isVisible();
        });
        if (!alert)
            continue;
        savePicture(*alert,
            prefix + "plugins-review-" + (permission[0] == '*' ? "all" : permission) + ".png");
        delete alert;
    }

    auto* work = ProgressHUD::showHUD(&window, false);
    work->setMode(ProgressHUDMode::DeterminateHorizontalBar);
    work->setProgress(0.46);
    work->setLabelText(localized("正在下载「%@」...", "Word Counter"));
    work->setDetailsLabelText("46%");
    picture("progress");
    delete work;
    saveStoreFailure(prefix + "plugins-store-failure.png");

    PluginSettingsWindow::show(*Plugin::installed(counterId), &window);
    if (auto* form = UserActs::openDialog("Word Counter")) {
        savePicture(*form, prefix + "plugins-settings.png");
        form->close();
    }
}
