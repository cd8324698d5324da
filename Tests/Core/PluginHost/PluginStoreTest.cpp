/*
 * Follows a plugin from the store to the screen: the store client's requests, answers, limits and
 * downloads against a local HTTP server, then the models of the list and the detail pane. Most
 * tests set m_answer, call a PluginStoreService made from settings(), wait in answerOf() for the
 * completion, and look at the result or at m_requests. pages() and endToEnd() run servers of their
 * own. endToEnd() joins the service, a PluginManager and the list model, and its steps depend on
 * their order, since each starts from the state that the last one left.
 */
#include "Core/Data/AppDatabase.h"
#include "Core/Data/Preferences.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginDetailViewModel.h"
#include "Core/PluginHost/PluginListViewModel.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/PluginHost/PluginStoreService.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/Json.h"
#include "Tests/Support/Background.h"
#include "Tests/Support/InstalledPlugin.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/PluginSource.h"
#include "Tests/Support/StoreServer.h"
#include "Tests/Support/TestContainer.h"

#include <QBuffer>
#include <QImage>
#include <QUrlQuery>

using namespace std::chrono_literals;

namespace {

const QString toolId = "com.example.tool";

/// Waits for the one answer of an operation that ends with a completion.
template <class Result, class Operation> Result answerOf(const Operation& operation)
{
    std::optional<Result> result;
    // The answer is copied and goes through the main queue, so whichever thread the completion
    // runs on, the result is set by the thread that waits for it.
    operation(
        [&](const Result& answer) { MainQueue::post([&result, answer] { result = answer; }); });
    // Without an answer there is no Result to return, so the whole run ends here and not just the
    // one test.
    if (!comesTrue([&] { return result.has_value(); }))
        qFatal("No answer");
    return *result;
}

// Puts the text between the brackets as it is: an empty one gives a list without plugins, and one
// with "}, {" inside gives two. The total says 1 either way.
QByteArray listOf(const QByteArray& plugin)
{
    return R"({"code": 200, "msg": "", "data": {"total": 1, "plugins": [)" + plugin + "]}}";
}

// Shows a missing text as "-", which an empty one wouldn't.
QString textOf(const std::optional<QString>& text) { return text.value_or("-"); }

}

/// The store's client and the models of the plugin manager.
class PluginStoreTest : public QObject {
    Q_OBJECT

    TestContainer m_container;
    // Read anew at each request, so a change applies from the next request on.
    HttpServer::Answer m_answer;
    QList<HttpServer::Request> m_requests;
    // Its handler uses the two members above, which have to be declared before it so that they
    // outlive the server.
    HttpServer m_server { [this](const auto& request) {
        m_requests.append(request);
        return m_answer;
    } };

    // The idle limit of one second keeps the test of a silent server short.
    PluginStoreService::Settings settings() const
    {
        return { .baseURL = m_server.url("/api"), .version = "2.0", .idleLimit = 1s };
    }
    // Asks for the first page of 20 and waits for it.
    static Outcome<PluginStoreListResponse> list(PluginStoreService& store)
    {
        return answerOf<Outcome<PluginStoreListResponse>>(
            [&](const auto& completion) { store.fetchPlugins({}, 1, 20, completion); });
    }

private Q_SLOTS:
    // A proxy set in the environment would otherwise receive the requests meant for the local
    // server.
    void initTestCase() { qputenv("no_proxy", "127.0.0.1"); }
    // Runs before each test and data row, so requests are counted from zero. The answer isn't
    // reset; a test that uses it sets its own.
    void init() { m_requests.clear(); }

    // The outcome is the first plugin's rating if the answer can be read, and the text of the
    // error if not.
    void answers_data()
    {
        QTest::addColumn<int>("status");
        QTest::addColumn<QByteArray>("body");
        QTest::addColumn<QString>("outcome");
        const auto row
            = [](const char* name, const QByteArray& body, const QString& outcome,
                  int status = 200) { QTest::newRow(name) << status << body << outcome; };
        // The fields that a listing can't do without, left without braces so that a row can add
        // more before it closes the object.
        const QByteArray plugin
            = R"("id": "a", "name": "A", "version": "1", "category": "x", "download_url": "/a")";
        // The placeholder takes the path of the field at fault, so the message says where in the
        // answer it lies.
        const QString unreadable = "解析失败：「%1」缺失或类型不正确。";

        // A null in an optional field and an unknown key do no harm. The rating of 4 is shown with
        // one decimal.
        row("good", listOf('{' + plugin + R"(, "rating": 4, "author": null, "more": 1})"), "4.0");
        // The text closes the first plugin and opens a second one, so the path has to name index
        // 1.
        row("text for a number", listOf('{' + plugin + R"(}, {)" + plugin + R"(, "rating": "4"})"),
            unreadable.arg("data.plugins[1].rating"));
        // A JSON true mustn't pass for the number 1.
        row("boolean for a number", listOf('{' + plugin + R"(, "downloads": true})"),
            unreadable.arg("data.plugins[0].downloads"));
        row("no address", listOf(R"({"id": "a", "name": "A", "version": "1", "category": "x"})"),
            unreadable.arg("data.plugins[0].download_url"));
        row("the page of a login", "<html>", "无效的响应");
        // The envelope is checked before its code is judged: without a msg there is no reason to
        // show, so the missing field is reported. The row with a msg shows the store's own words.
        row("no message", R"({"code": 500, "data": null})", unreadable.arg("msg"));
        row("no data", R"({"code": 200, "msg": "", "data": null})", "没有数据");
        row("the store's own failure", R"({"code": 500, "msg": "Closed", "data": null})", "Closed");
        // The HTTP status comes first. The body says 200, but the 404 decides.
        row("status before envelope", R"({"code": 200, "msg": "Missing"})", "HTTP 错误：404", 404);
    }
    void answers()
    {
        QFETCH(int, status);
        QFETCH(QByteArray, body);
        m_answer = { .status = status, .body = body };
        PluginStoreService store(settings());
        const auto answer = list(store);
        const auto outcome = answer ? textOf(answer.value().plugins.first().formattedRating())
                                    : answer.errorText();
        QTEST(outcome, "outcome");
    }

    void connectionsThatFail()
    {
        // Makes a new service for each case, as the cases differ in their settings.
        const auto errorOf = [](const PluginStoreService::Settings& settings) {
            PluginStoreService store(settings);
            return list(store).errorText();
        };
        // The connection succeeds, but what comes back isn't HTTP. That is reported like a body
        // that can't be understood.
        m_answer = { .body = "Who is there?\n", .isHttp = false };
        QCOMPARE(errorOf(settings()), "无效的响应");
        // The server would answer in an hour, so the idle limit of one second ends the wait.
        m_answer = { .delay = 1h };
        QCOMPARE(errorOf(settings()), "请求超时。");
        // Nothing is expected to listen on port 1, so the connection is refused at once.
        QCOMPARE(errorOf({ .baseURL = "http://127.0.0.1:1" }), "无法连接到服务器。");
        // Without a scheme this is no address for a request, and it fails before any connection.
        QCOMPARE(errorOf({ .baseURL = "127.0.0.1" }), "无效的 URL");
        QCOMPARE(errorOf({ .baseURL = "" }), "这个版本没有插件商店。点击「+」可以从文件安装插件。");
    }

    void limits()
    {
        auto settings = this->settings();
        // Small limits, so that bodies of a few hundred bytes are enough to pass them.
        settings.largestAnswer = 100;
        settings.largestPackage = 200;
        PluginStoreService store(settings);
        const QString tooLarge = "服务器返回的数据过大。";
        // The 100 spaces alone reach the limit, and the envelope around them takes the answer past
        // it.
        m_answer = { .body = listOf(QByteArray(100, ' ')) };
        QCOMPARE(list(store).errorText(), tooLarge);
        // This picture is valid and has 162 bytes, between the two limits. As an icon it falls
        // under the 100 of an answer and is dropped without an error; the download below takes the
        // same body as a package.
        m_answer = { .body = "<svg xmlns='http://www.w3.org/2000/svg' width='9' height='9'/>"
                + QByteArray(100, ' ') };
        QVERIFY(!answerOf<std::optional<QImage>>(
            [&](const auto& completion) { store.loadIcon("/icon", completion); }));
        const auto download = [&] {
            return answerOf<Outcome<QString>>([&](const auto& completion) {
                store.downloadPlugin("/a", m_container.path("a.vkx"), {}, completion);
            });
        };
        QVERIFY(download());
        // One byte more than a package may have.
        m_answer = { .body = QByteArray(201, ' ') };
        QCOMPARE(download().errorText(), tooLarge);
    }

    // The columns are the plugins the server really has, the total it claims, and then what the
    // model should find and with how many requests.
    void pages_data()
    {
        QTest::addColumn<int>("plugins");
        QTest::addColumn<qint64>("total");
        QTest::addColumn<int>("found");
        QTest::addColumn<int>("requests");

        // Pages of 20, 20 and 5. The total is reached with the third, so no fourth is asked for.
        QTest::newRow("three pages") << 45 << qint64(45) << 45 << 3;
        // The total is reached exactly at the end of the second page, which spares a request for
        // an empty third.
        QTest::newRow("full last page") << 40 << qint64(40) << 40 << 2;
        // The total of 100 is never reached. The short third page doesn't end the search, but the
        // empty fourth does.
        QTest::newRow("fewer than it says") << 45 << qint64(100) << 45 << 4;
        QTest::newRow("none") << 0 << qint64(0) << 0 << 1;
        // The model gives up after 250 pages of 20, which makes 5000 plugins, so a store without
        // an end can't keep it loading for ever.
        QTest::newRow("no end") << 1'000'000 << qint64(1'000'000) << 5000 << 250;
    }
    void pages()
    {
        QFETCH(int, plugins);
        QFETCH(qint64, total);
        int requests = 0;
        const HttpServer server([&](const HttpServer::Request& request) {
            ++requests;
            const auto page = QUrlQuery(QUrl(request.path)).queryItemValue("page").toInt();
            Value::List listings;
            // Page 3 of 45 plugins holds the numbers 40 to 44. Page 4 would begin at 60, past the
            // end, and stays empty.
            for (int number = (page - 1) * 20; number < std::min(page * 20, plugins); ++number)
                listings.append(
                    Value::dictionary({ { "id", QString::number(number) }, { "name", "" },
                        { "version", "1" }, { "category", "" }, { "download_url", "/" } }));
            const auto data = Value::dictionary({ { "plugins", listings }, { "total", total } });
            return HttpServer::Answer { .body = Json::text(Value::dictionary({ { "code", 200 },
                                                               { "msg", "" }, { "data", data } }))
                                                    .toUtf8() };
        });
        PluginStoreService store({ .baseURL = server.url("/api") });
        PluginListViewModel model(PluginManager::shared(), store);
        model.loadStorePlugins();
        // The state turns to Loaded only after the last page, so both numbers are final once the
        // wait is over.
        QTRY_COMPARE(model.storeLoadingState.value().kind, StoreLoadingState::Loaded);
        QTEST(model.itemCount(PluginDisplayCategory::All), "found");
        QTEST(requests, "requests");
    }

    // Looks only at what the client sends, in the order of the three calls. The answers are
    // dropped.
    void requests()
    {
        m_answer = { .body = listOf({}) };
        PluginStoreService store(settings());
        list(store);
        answerOf<Outcome<PluginStoreListResponse>>([&](const auto& completion) {
            // A plus has to be sent as %2B, since servers read a bare one as a space. The percent
            // sign becomes %25, so that "%41" doesn't arrive as "A". The Chinese character goes
            // out as its three UTF-8 bytes.
            store.searchPlugins("a+b %41 & 中", PluginCategory::Image, completion);
        });
        Plugin plugin;
        plugin.id = toolId;
        plugin.version = "1.0";
        answerOf<Outcome<QList<PluginUpdateInfo>>>(
            [&](const auto& completion) { store.checkUpdates({ plugin }, completion); });
        QCOMPARE(m_requests.size(), 3);
        QCOMPARE(m_requests[0].path, "/api/plugins?lang=zh-Hans&page=1&page_size=20");
        QCOMPARE(m_requests[1].path,
            "/api/plugins/search?q=a%2Bb%20%2541%20%26%20%E4%B8%AD&lang=zh-Hans&category=image");
        QCOMPARE(m_requests[2].path, "/api/plugins/check-updates?lang=zh-Hans");
        QCOMPARE(m_requests[2].body,
            R"({"app_version":"2.0","plugins":[{"id":"com.example.tool","version":"1.0"}]})");
        // All three requests have to carry the headers, the one with a body too.
        for (const auto& request : m_requests) {
            QVERIFY(request.headers.contains("X-App-Version: 2.0\r\nX-App-Build: 0\r\n"));
            QVERIFY(request.headers.contains("X-Engine-Version: "));
        }
    }

    // The preferred languages come as the system lists them, and the result is the one code sent
    // to the store.
    void languages_data()
    {
        QTest::addColumn<QStringList>("preferred");
        QTest::addColumn<QString>("language");

        // With no language at all, or just the neutral locale "C", the store is asked in English.
        QTest::newRow("none") << QStringList() << "en";
        QTest::newRow("C") << QStringList("C") << "en";
        // The region is dropped and the script kept: zh-CN in any of these forms asks for
        // Simplified Chinese.
        QTest::newRow("Chinese") << QStringList { "zh-CN", "zh-Hans-CN", "zh" } << "zh-Hans";
        QTest::newRow("English") << QStringList { "en-Latn-US", "en-US", "en" } << "en";
        // 419 is the code for Latin America. Unlike a single country it stays part of the
        // language.
        QTest::newRow("region of several countries") << QStringList("es-419") << "es-419";
        QTest::newRow("language alone") << QStringList("fr") << "fr";
    }
    void languages()
    {
        QFETCH(QStringList, preferred);
        QTEST(PluginStoreService::storeLanguage(preferred), "language");
    }

    // The file column tells what lies at the target afterwards: the package if the download was
    // complete, and the old contents in all other cases.
    void downloads_data()
    {
        QTest::addColumn<int>("status");
        QTest::addColumn<int>("missingBytes");
        QTest::addColumn<QByteArray>("file");

        QTest::newRow("complete") << 200 << 0 << QByteArray("package");
        QTest::newRow("error page") << 404 << 0 << QByteArray("old");
        QTest::newRow("redirect to nowhere") << 302 << 0 << QByteArray("old");
        QTest::newRow("cut off") << 200 << 5 << QByteArray("old");
    }
    void downloads()
    {
        QFETCH(int, status);
        QFETCH(int, missingBytes);
        m_answer = { .status = status, .body = "package", .missingBytes = missingBytes };
        // A folder of its own, so that listing it shows any partial file that was left behind.
        const QTemporaryDir folder;
        const auto file = folder.filePath("a.vkx");
        // An earlier file lies at the target. It may be replaced only once the new one has arrived
        // completely.
        Files::replaceContents(file, "old");
        PluginStoreService store(settings());
        QList<double> progress;
        const auto answer = answerOf<Outcome<QString>>([&](const auto& completion) {
            store.downloadPlugin(
                "/files/a.vkx", file, [&](double part) { progress << part; }, completion);
        });
        QTEST(Files::contents(file), "file");
        // The answer and the file have to agree: success means the new contents, failure the old
        // ones.
        QCOMPARE(bool(answer), Files::contents(file) == "package");
        QCOMPARE(Files::list(folder.path()), QStringList("a.vkx"));
        QCOMPARE(m_requests.last().path, "/files/a.vkx");
        // Only a complete download has to end its progress at 1.
        if (answer)
            QCOMPARE(progress.last(), 1);
    }

    void icons()
    {
        m_answer = { .body = "<svg xmlns='http://www.w3.org/2000/svg' width='24' height='24'>"
                             "<rect width='24' height='24'/></svg>" };
        PluginStoreService store(settings());
        const auto load = [&](const QString& address) {
            return answerOf<std::optional<QImage>>(
                [&](const auto& completion) { store.loadIcon(address, completion); });
        };
        QVERIFY(!store.cachedIcon("/icon"));
        // The drawing is 24 by 24, but the icon is rendered at 256 by 256, as a vector image can
        // be without blurring.
        QCOMPARE(load("/icon")->size(), QSize(256, 256));
        QVERIFY(store.cachedIcon("/icon"));
        // The second load is served from the cache, so the server has seen a single request.
        load("/icon");
        QCOMPARE(m_requests.size(), 1);
        // The body is still the valid drawing, so the status alone has to rule it out, even though
        // 201 is a success in HTTP.
        m_answer.status = 201;
        QVERIFY(!load("/other"));
        m_answer = { .body = "no picture" };
        QVERIFY(!load("/other"));
        // At one bit per pixel these 400 million pixels take 50 MB, and 1.6 GB at 32 bits. In a
        // single colour they shrink to a small PNG, so the limit on bytes alone wouldn't stop
        // them.
        QImage huge(20'000, 20'000, QImage::Format_Mono);
        huge.fill(0);
        QBuffer file(&m_answer.body);
        huge.save(&file, "PNG");
        QVERIFY(!load("/other"));
        // One request for the first icon and three for the other address: failures aren't cached,
        // so each load asks again.
        QCOMPARE(m_requests.size(), 4);
    }

    /// Status, name, category, icon, permissions, and whether it runs here.
    void rows_data()
    {
        QTest::addColumn<QByteArray>("manifest");
        QTest::addColumn<QString>("newest");
        QTest::addColumn<QString>("summary");

        // The installed version is 1.0.0. A store that writes 1.0 means the same one and has no
        // update to offer.
        QTest::newRow("plain") << QByteArray() << "1.0"
                               << "已启用 other - 安全:0 1";
        // An icon path that leads out of the plugin's folder is ignored and shows as "-". The
        // needed engine version 99 makes the plugin incompatible, but the update is still offered.
        QTest::newRow("newer version, engine and icon outside")
            << QByteArray(R"(, "minEngineVersion": "99", "icon": "../x.png", "category": "file")")
            << "1.0.1"
            << "可更新 file - 安全:0 0";
        // Five permissions are asked for, but only two of them get a line of details. The store's
        // 0.9 is older than what is installed and thus no update.
        QTest::newRow("permissions")
            << QByteArray(R"(, "permissions": ["log", "notification", "file", "shell", "what"])")
            << "0.9"
            << "已启用 other - 敏感:2 1";
        QTest::newRow("everything")
            << QByteArray(R"(, "permissions": ["*"], "icon": "x.png", "minEngineVersion": "")")
            << ""
            << "已启用 other x.png 危险:* 1";
    }
    void rows()
    {
        QFETCH(QByteArray, manifest);
        QFETCH(QString, newest);
        const InstalledPlugin installed(toolId, {}, manifest);
        const PluginUpdateInfo update { toolId, "1.0.0", newest, {} };
        const PluginDisplayItem item(installed.plugin, {}, update);
        // Just the file's name, as the folder before it is a different one for each plugin.
        const auto icon = item.iconPath ? item.iconPath->section('/', -1) : "-";
        const auto permissions = item.permissionDetails().size();
        // A large number of permissions is written as "*", so that the "everything" row doesn't
        // depend on how many there are.
        const QStringList summary { displayText(item.installationStatus()), item.category, icon,
            item.permissionLevelText() + ':'
                + (permissions > 20 ? QString("*") : QString::number(permissions)),
            QString::number(item.isCompatible()) };
        QTEST(summary.join(' '), "summary");
    }

    /// A plugin's way from the store and back, as the list tells it.
    void endToEnd()
    {
        QTemporaryDir offered;
        PluginSource source;
        Files::copy(source.folder(), offered.filePath("tool"));
        // Adds to the listings by id. The second id has no folder here, so that plugin exists as a
        // listing alone.
        Files::replaceContents(offered.filePath("store.json"),
            R"({"com.example.tool": {"changelog": "New", "category": "image"},)"
            R"( "com.example.other": {"name": "Wide"}})");
        const StoreServer server(offered.path());
        PluginStoreService store({ .baseURL = server.address() });
        LuaPluginManager host;
        // A manager of its own, tied to this test's store and the system clock. The store and the
        // host are declared first, as they have to outlive it.
        PluginManager plugins(
            AppDatabase::shared(), host, PluginSignatureVerifier::shared(), store, Clock::system());
        PluginListViewModel model(plugins, store);
        // The status and the version as the list shows them, or nothing while the plugin isn't
        // listed, which lets QTRY_COMPARE wait for the load.
        const auto status = [&] {
            const auto item = model.displayItem(toolId);
            return item ? displayText(item->installationStatus()) + ' ' + item->version : QString();
        };
        // Chooses a category and a keyword as the window would and reads the list right away, so
        // filtering has to be done by then. A call without a keyword also clears the last one.
        const auto ids = [&](PluginDisplayCategory category, const QString& keyword = {}) {
            model.categorySelected.send(category);
            model.searchKeywordInput.send(keyword);
            QStringList ids;
            for (const auto& item : model.filteredItems.value())
                ids << item->id.section('.', -1);
            return ids.join(' ');
        };
        const auto download = [&](const QString& address) {
            return answerOf<Outcome<QString>>([&](const auto& completion) {
                store.downloadPlugin(address, m_container.path("a.vkx"), {}, completion);
            }).value();
        };

        model.loadAllPlugins();
        QTRY_COMPARE(status(), "未安装 1.0.0");
        QCOMPARE(ids(PluginDisplayCategory::All), "tool other");
        // The search goes by the name as well as the id, and neither case nor spaces around the
        // word matter.
        QCOMPARE(ids(PluginDisplayCategory::All, " WIDE "), "other");
        QCOMPARE(ids(PluginDisplayCategory::Image), "tool");
        QCOMPARE(ids(PluginDisplayCategory::Installed), "");
        QCOMPARE(model.itemCount(PluginDisplayCategory::All), 2);

        // A copy, because the model replaces its items during the steps below.
        const auto listing = *model.displayItem(toolId)->storeItem;
        const auto file = download(listing.downloadURL);
        // A load that began before the change doesn't undo it.
        model.loadInstalledPlugins();
        model.updatePluginInstallationState(
            toolId, inBackground([&] { return plugins.installPlugin(file); }));
        model.selectPlugin(toolId);
        QCOMPARE(status(), "已启用 1.0.0");
        // The installed plugin still counts under the category of its listing, the "image" from
        // store.json.
        QCOMPARE(ids(PluginDisplayCategory::Image), "tool");
        QCOMPARE(ids(PluginDisplayCategory::All), "tool other");

        // The store now offers 1.1.0. The old folder is removed first so that the new one replaces
        // it instead of mixing with it.
        source.set("version", "1.1.0");
        Files::remove(offered.filePath("tool"));
        Files::copy(source.folder(), offered.filePath("tool"));
        model.selectPlugin(toolId);
        // Forced, so that the store is asked now and no kept answer is used.
        const auto updates = answerOf<Outcome<QList<PluginUpdateInfo>>>(
            [&](const auto& completion) { plugins.checkForUpdates(true, completion); });
        model.setAvailableUpdates(updates.value());
        // An update on offer changes the status but not the version, which remains the installed
        // one.
        QCOMPARE(status(), "可更新 1.0.0");
        // The selection has to follow the list: it was made before the updates were known, yet it
        // shows the new item.
        QCOMPARE(model.selectedItem.value(), model.displayItem(toolId));
        const auto update = *model.selectedItem.value()->updateInfo;
        QCOMPARE(textOf(update.changelog), "New");
        const auto newFile = download(update.downloadURL);
        const auto updated = inBackground([&] { return plugins.updatePlugin(toolId, newFile); });
        // As after an update by another program.
        model.loadInstalledPlugins();
        QTRY_COMPARE(status(), "已启用 1.1.0");
        // The list has already found the new version by itself. Being told of it once more mustn't
        // change anything.
        model.updatePluginInstallationState(toolId, updated);
        QCOMPARE(status(), "已启用 1.1.0");

        // What the user may not run is off, until that is allowed.
        Files::remove(updated.installPath + "/plugin.sig");
        model.loadInstalledPlugins();
        QTRY_COMPARE(status(), "已禁用 1.1.0");
        QVERIFY(!PluginDetails(model.displayItem(toolId)).isEnabled);
        // The switch stored for the plugin was never turned off, so allowing unsigned plugins
        // shows it as enabled at once, without another load.
        Preferences::allowUnsignedPlugins.setValue(true);
        QCOMPARE(status(), "已启用 1.1.0");
        // Set back, as the preference would otherwise stay on for whatever runs afterwards.
        Preferences::allowUnsignedPlugins.setValue(false);

        inBackground([&] { plugins.disablePlugin(toolId); });
        // The plugin was switched past the model, which learns of it only when it reads this one
        // plugin's state again.
        model.refreshPluginState(toolId);
        QCOMPARE(status(), "已禁用 1.1.0");
        inBackground([&] { plugins.uninstallPlugin(toolId); });
        // Without a plugin the item falls back to its listing. It shows 1.0.0 because the listings
        // were loaded before the store had 1.1.0.
        model.updatePluginInstallationState(toolId, {});
        QCOMPARE(status(), "未安装 1.0.0");
        QVERIFY(!model.selectedItem.value()->isInstalled());
    }

    /// What the pane shows, and which wishes its four buttons send.
    void details()
    {
        PluginDetailViewModel model;
        QStringList wishes;
        DisposeBag bag;
        model.toggleEnabledRequested.subscribe([&](const auto&) { wishes << "toggle"; })
            .disposedBy(bag);
        model.installRequested.subscribe([&](const auto&) { wishes << "install"; }).disposedBy(bag);
        model.uninstallRequested.subscribe([&](const auto&) { wishes << "uninstall"; })
            .disposedBy(bag);
        model.settingsRequested.subscribe([&](const auto&) { wishes << "settings"; })
            .disposedBy(bag);
        // Shows the item and then presses all four buttons, whether the pane would enable them or
        // not. The model itself has to hold back the wishes that don't fit. They come back in the
        // order of the taps.
        const auto wishesFor = [&](const PluginDetailViewModel::Item& item) {
            model.displayItem.setValue(item);
            wishes.clear();
            for (const auto* tapped : { &model.toggleEnabledTapped, &model.installTapped,
                     &model.uninstallTapped, &model.settingsTapped })
                tapped->send({});
            return wishes.join(' ');
        };

        QCOMPARE(wishesFor(nullptr), "");
        QCOMPARE(PluginDetails().pluginAuthor, "未知");

        const InstalledPlugin installed(toolId);
        const auto item
            = std::make_shared<PluginDisplayItem>(installed.plugin, PluginDisplayItem::Templates());
        // Everything but installing makes sense for a plugin that is already there.
        QCOMPARE(wishesFor(item), "toggle uninstall settings");
        QVERIFY(!PluginDetails(item).updatedAt);
        // Now it can't be switched on, but it can still be removed and its settings opened.
        item->signatureResult = PluginSignatureResult::InvalidSignature;
        QCOMPARE(wishesFor(item), "uninstall settings");
        QCOMPARE(PluginDetails(item).enableSwitchTooltip, "插件签名验证失败，无法启用");
        // Allowing unsigned plugins would help nobody here.
        item->signatureResult = PluginSignatureVerifier::shared().verify("/gone");
        QCOMPARE(PluginDetails(item).pluginDescription,
            "找不到它的文件。它们可能在没有连接的磁盘上。如果不再需要它，请卸载。");

        PluginStoreItem listing { .id = toolId, .name = "{{name}}" };
        // An item made from a listing alone isn't installed, so installing is the only wish left.
        QCOMPARE(wishesFor(std::make_shared<PluginDisplayItem>(listing)), "install");
        // Needs a newer engine than this one, so even installing is held back, and the button's
        // title says why.
        listing.minEngineVersion = "99";
        const auto tooNew = std::make_shared<PluginDisplayItem>(listing);
        QCOMPARE(wishesFor(tooNew), "");
        QCOMPARE(PluginDetails(tooNew).installButtonTitle, "不兼容");
    }
};

QTEST_MAIN(PluginStoreTest)
#include "PluginStoreTest.moc"
