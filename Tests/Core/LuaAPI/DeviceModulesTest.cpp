/*
 * Runs Lua snippets as a plugin would and compares what they return or hear with the expected JSON
 * or text, while mocked system services, a scratch folder and a local HTTP server play the
 * machine. Before each case or data row a fresh container and sandbox are made, and the sandbox's
 * global function `hear` appends what it is given to the Lua table `events`. The helpers shell,
 * call and power then change files or drive the mocks from separate processes, so cases mostly
 * poll until the events have come in. The mocked services last as long as the test object, so what
 * one case leaves in them is seen by later ones unless a case restarts the service.
 */
#include "Core/LuaAPI/Geocoder.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FileWatcher.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Processes/ProcessRunner.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/SystemError.h"
#include "Platform/Base/Values/Json.h"
#include "Platform/Base/Web/HostNames.h"
#include "Platform/Base/Web/NetworkInterfaces.h"
#include "Platform/Base/Web/Ping.h"
#include "Platform/Desktop/Devices/Backlight.h"
#include "Tests/Support/DeviceServices.h"
#include "Tests/Support/GnomeSession.h"
#include "Tests/Support/HttpServer.h"
#include "Tests/Support/LuaCases.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/PermissionAnswers.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/ScriptedPrivacy.h"
#include "Tests/Support/ScriptedVolumes.h"
#include "Tests/Support/Substitute.h"
#include "Tests/Support/TestContainer.h"

#include <atomic>
#include <csignal>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QElapsedTimer>
#include <QTimer>
#include <thread>

/// What plugins read of the machine, hear of it and control on it. Most cases stand in
/// DeviceModules.lua.
class DeviceModulesTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    // The container comes first because the watched folder, the configuration path and the
    // sandbox's global `folder` are all derived from its paths.
    void init()
    {
        m_container = std::make_unique<TestContainer>();
        Files::makeFolder(folder());
        qputenv("XDG_CONFIG_HOME", QFile::encodeName(m_container->path("config")));
        m_sandbox = makeSandbox();
    }
    // The sandbox goes before the container, since its script may still be watching a folder in
    // there.
    void cleanup()
    {
        m_sandbox.reset();
        m_container.reset();
    }

    void results_data() { addLuaCases("Core/LuaAPI/DeviceModules.lua"); }

    void results()
    {
        QFETCH(QString, code);
        QTEST(m_sandbox->result(code), "result");
    }

    void pluginsLetGoWhenTheyEnd()
    {
        // `hear` serves both watches, so the count below takes in one event from the new file and
        // one from the battery.
        m_sandbox->run("app.watcher.watch(folder, hear) app.power.watch('powerSourceChanged', hear)"
                       "app.wakelock.preventSleep { reason = 'until the end' }");
        // The reason given to preventSleep turns up in the login service's own list, which shows
        // that the lock has reached it and, further down, that unload has given it back.
        QVERIFY(inhibitors().contains("until the end"));
        Files::createFile(folder() + "a", "1");
        power("AddDischargingBattery", { "BAT7", "Cell", "50.0", "5400" });
        QTRY_COMPARE(m_sandbox->run("return #events").integer(), 2);
        m_sandbox->unload();
        QTRY_VERIFY(!inhibitors().contains("until the end"));
    }

    void gnomeStaysAwake()
    {
        const GnomeSession session;
        constexpr uint sleep = 4;
        m_sandbox->run("lock = app.wakelock.preventSleep()");
        // This comparison doesn't wait, so the lock must have reached the session by the time run
        // returns. The release may arrive later and is polled for.
        QCOMPARE(session.prevented, sleep);
        m_sandbox->run("lock:release()");
        QTRY_COMPARE(session.prevented, 0U);

        // Nobody releases that of a task which has failed after a while.
        m_sandbox->run(
            "app.thread.create(function()"
            " app.wakelock.preventSleep() app.thread.sleep(500) error('Disk full') end)");
        // The lock has to be seen first: the count is still 0 before the task begins, so waiting
        // for 0 alone would pass at once. The sleep in the task leaves polling the time to see it.
        QTRY_COMPARE(session.prevented, sleep);
        QTRY_COMPARE(session.prevented, 0U);
    }

    /// The time in the user's zone is read from one.
    void newVariablesLeaveOtherThreadsAlone()
    {
        // Every name set below is new, so the environment has to grow over and over while the
        // reader looks up the zone in it. Nothing is compared here; a clash would show as a crash.
        std::atomic<bool> isOver = false;
        std::thread reader([&] {
            while (!isOver)
                QDateTime::currentDateTime().toString();
        });
        m_sandbox->run("for i = 1, 10000 do app.system.setEnv('TEVOLTA_' .. i, 'x') end");
        // The reader refers to isOver on this stack, and a std::thread that is still joinable ends
        // the program when destroyed, so it is stopped and joined before returning.
        isOver = true;
        reader.join();
    }

    // Each row starts from the file `old` and the folder `tree` with a `leaf` in it, which
    // fileChanges makes beforehand. The expected text has the form of fileEvents: paths sorted,
    // flags in a fixed order. The short sleeps give the watcher time to take in a new or moved
    // folder before something happens inside it.
    void fileChanges_data()
    {
        QTest::addColumn<QString>("commands");
        QTest::addColumn<QString>("expected");

        // The inner folders may exist before anyone has noticed `a`, and must be told of
        // nonetheless.
        QTest::newRow("new folders with contents") << "mkdir -p a/b/c"
                                                   << "a: created, a/b: created, a/b/c: created";
        QTest::newRow("writing") << "echo x >> old"
                                 << "old: modified";
        QTest::newRow("rights") << "chmod 600 old"
                                << "old: metadata";
        // Both the old and the new name count as renamed, and what is written afterwards must bear
        // the new path.
        QTest::newRow("renamed inside, then written")
            << "mv tree moved && echo x > moved/leaf"
            << "moved: renamed, moved/leaf: modified, tree: renamed";
        // Replacing the beginning `tree` without regard to the separator would turn tree-2/leaf
        // into moved-2/leaf.
        QTest::newRow("renamed beside one whose name begins alike, then written")
            << "mkdir -p tree/sub tree-2 && sleep 0.1 && mv tree moved && sleep 0.1 && "
               "echo x > moved/sub/leaf && echo x > tree-2/leaf"
            << "moved: renamed, moved/sub/leaf: created modified, tree: renamed, tree-2: created, "
               "tree-2/leaf: created modified, tree/sub: created";
        // Once moved out, the folder must no longer be told of. The file `end` is made last, so
        // its event shows that the write outside has already gone by unheard.
        QTest::newRow("moved out, then written")
            << "mv tree ../outside && echo x > ../outside/leaf && touch end"
            << "end: created metadata, tree: renamed";
        // With -T the target is `empty` itself; without it `tree` would land inside as empty/tree.
        // The folder bears three names in turn, and the write must be told under the last one.
        QTest::newRow("moved in place of another, renamed, then written")
            << "mkdir empty && sleep 0.1 && mv -T tree empty && mv empty moved && sleep 0.1 && "
               "echo x > moved/leaf"
            << "empty: created renamed, moved: renamed, moved/leaf: modified, tree: renamed";
        QTest::newRow("moved in in place of another, then written")
            << "mkdir ../new empty && sleep 0.1 && mv -T ../new empty && sleep 0.1 && "
               "echo x > empty/leaf"
            << "empty: created renamed, empty/leaf: created modified";
        // A folder coming from outside is told as renamed, not created, and must be watched from
        // then on like any other.
        QTest::newRow("moved in, then written")
            << "mkdir ../new && mv ../new . && sleep 0.1 && echo x > new/leaf"
            << "new: renamed, new/leaf: created modified";
        // The byte E9, octal 351 for printf, isn't valid UTF-8 when it stands alone. pathText
        // gives the text by which such a path is told to plugins.
        const auto notUtf8 = pathText("caf\xe9");
        QTest::newRow("in a folder whose name isn't UTF-8")
            << "mkdir $(printf 'caf\\351') && sleep 0.1 && echo x > $(printf 'caf\\351')/leaf"
            << notUtf8 + ": created, " + notUtf8 + "/leaf: created modified";
        // The flags of both lives of a path are gathered. That the new leaf is told at all shows
        // that the new `tree` is watched, although it bears the name of the removed one.
        QTest::newRow("removed and made anew")
            << "rm -r tree && mkdir tree && sleep 0.1 && echo x > tree/leaf"
            << "tree: created removed, tree/leaf: created removed modified";
    }

    void fileChanges()
    {
        QFETCH(QString, commands);
        QFETCH(QString, expected);
        // Made before the watch begins, so that these files cause no events of their own.
        shell("echo 1 > old && mkdir tree && echo 1 > tree/leaf");
        // The second one must take nothing away from the first.
        m_sandbox->run("app.watcher.watch(folder, hear) app.watcher.watch(folder, print):stop()");
        shell(commands);
        QTRY_COMPARE(fileEvents(), expected);
        m_sandbox->run("app.watcher.stopAll()");
        shell("touch after");
    }

    void aWatchedFileMayBeReplaced()
    {
        shell("echo 1 > file");
        m_sandbox->run("app.watcher.watch(folder .. 'file', hear)");
        // The move puts another file under the watched name, and the append below must still be
        // heard. `new` and `other` lie in the same folder but weren't asked for, so they must not
        // appear.
        shell("echo 2 > new && mv new file && touch other");
        QTRY_COMPARE(fileEvents(), "file: renamed");
        shell("echo 3 >> file");
        // `events` is never emptied, so the flag of the earlier replacement is still there.
        QTRY_COMPARE(fileEvents(), "file: modified renamed");
    }

    void aWatchedLinkTellsOfItsFile()
    {
        shell("mkdir place && echo 1 > place/file && ln -s place/file link");
        m_sandbox->run("app.watcher.watch(folder .. 'link', hear)");
        shell("echo 2 >> place/file");
        // The change is told under the path that was asked for, not under that of the file behind
        // the link.
        QTRY_COMPARE(fileEvents(), "link: modified");
    }

    void aWatchedFolderMayHaveALink()
    {
        shell("mkdir -p place/tree && ln -s place link");
        // Both watches concern the same folder by two names, but only the first one feeds
        // `events`. A path beginning with `link` must therefore not turn up, and the move has to
        // be followed under `place`.
        m_sandbox->run("app.watcher.watch(folder .. 'place', hear)"
                       "app.watcher.watch(folder .. 'link', print)");
        shell("mv place/tree place/moved && mkdir place/moved/leaf");
        QTRY_COMPARE(
            fileEvents(), "place/moved: renamed, place/moved/leaf: created, place/tree: renamed");
    }

    void watchersThatCannotBeginSayWhy()
    {
        struct : FileWatcher {
            Disposable watch(const QString&, Handler) override { throw SystemError(ENOSPC); }
        } exhausted;
        const Substitute<FileWatcher> substitute(exhausted);
        // A failed watch returns its error as a second value instead of raising it, hence the
        // select. ENOSPC must come out as a hint about folders, not as a full disk.
        QCOMPARE(m_sandbox->result("return select(2, app.watcher.watch('.', print)).message"),
            R"("Failed to start file watcher for: .: )"
            R"(There are too many folders in it, or watched by other programs")");
    }

    // `device` holds the properties in the text form that gdbus reads.
    void batteries_data()
    {
        QTest::addColumn<QString>("device");
        QTest::addColumn<QString>("expected");

        // An energy of 30.0 out of 40.0 gives the level 75, and the capacities are told a
        // thousandfold, as 30000 and 40000.
        const QString battery = "'Type': <uint32 2>, 'PowerSupply': <true>, 'State': <uint32 1>, "
                                "'Energy': <30.0>, 'EnergyFull': <40.0>";
        // Same type as a battery, but it doesn't supply the machine, so there is no battery to
        // tell of.
        QTest::newRow("a mouse") << "'Type': <uint32 2>, 'PowerSupply': <false>, 'Energy': <1.0>"
                                 << "null";
        QTest::newRow("without design capacity")
            << battery
            << R"({"currentCapacity":30000,"isCharging":true,"level":75,"maxCapacity":40000})";
        // Health compares the full energy with the design one: 40.0 of 50.0 is 80. Without a
        // design capacity the key is left out, as in the row above.
        QTest::newRow("everything known")
            << battery + ", 'EnergyFullDesign': <50.0>, 'ChargeCycles': <12>, 'Temperature': <31.5>"
            << R"({"currentCapacity":30000,"cycleCount":12,"health":80,"isCharging":true,)"
               R"("level":75,"maxCapacity":40000,"temperature":31.5})";
        // Without energies the percentage takes the place of the current capacity, out of 100.
        QTest::newRow("percent alone")
            << "'Type': <uint32 2>, 'PowerSupply': <true>, 'State': <uint32 2>, "
               "'Percentage': <64.0>"
            << R"({"currentCapacity":64,"isCharging":false,"level":64,"maxCapacity":100})";
    }

    void batteries()
    {
        QFETCH(QString, device);
        QFETCH(QString, expected);
        // A restart drops the batteries which earlier rows and cases have added; one of those
        // could be read instead.
        m_services.restart("org.freedesktop.UPower");
        power("AddObject",
            { "/org/freedesktop/UPower/devices/one", "org.freedesktop.UPower.Device",
                '{' + device + '}', "[]" });
        QCOMPARE(m_sandbox->result("return app.power.battery()"), expected);
        // The same is expected in every row, whether the battery is charging, not charging or
        // missing.
        QCOMPARE(m_sandbox->result("return { app.power.isOnAC(), app.power.timeRemaining() }"),
            "[true,-2]");
    }

    void ofSeveralBatteriesTheFirstIsReadAndTheLastIsToldOf()
    {
        m_services.restart("org.freedesktop.UPower");
        power("AddDischargingBattery", { "BAT0", "First", "80.0", "5400" });
        // Begun between the two batteries, so that the first event heard is about BAT1, while
        // battery() goes on reading BAT0.
        m_sandbox->run("app.power.watch('powerSourceChanged', hear)");
        power("AddDischargingBattery", { "BAT1", "Second", "30.0", "5400" });
        QTRY_COMPARE(
            m_sandbox->result("return { app.power.battery().level, events[1].batteryLevel }"),
            "[80,30]");
    }

    void brightness()
    {
        const auto folder = m_container->path("backlight");
        // Without a display's folder there is neither a reading nor a way to set one, and both
        // calls must say so.
        QVERIFY(!Backlight(folder).brightness() && !Backlight(folder).setBrightness(1));
        Files::makeFolder(folder + "/panel");
        Files::createFile(folder + "/panel/brightness", "300\n");
        Files::createFile(folder + "/panel/max_brightness", "1200\n");
        // 300 of 1200 steps.
        QCOMPARE(Backlight(folder).brightness(), 0.25);

        const auto session = QStringLiteral("/org/freedesktop/login1/session/auto");
        // Brightness is read from the files but set through the login session, so the mocked
        // session needs a SetBrightness which takes two strings and a number.
        call("org.freedesktop.login1", "/org/freedesktop/login1",
            "org.freedesktop.DBus.Mock.AddObject",
            { session, "org.freedesktop.login1.Session", "@a{sv} {}",
                "[('SetBrightness', 'ssu', '', '')]" });
        // The lowest step would turn some displays off.
        QVERIFY(Backlight(folder).setBrightness(0.5) && Backlight(folder).setBrightness(0));
        // Of 1200 steps, 0.5 gives 600, and 0 is raised to 12, a hundredth, instead of being
        // passed on.
        const auto calls = call("org.freedesktop.login1", session,
            "org.freedesktop.DBus.Mock.GetMethodCalls", { "SetBrightness" });
        QVERIFY2(
            calls.contains("<uint32 600>") && calls.contains("<uint32 12>"), qPrintable(calls));
    }

    void wifiSignal()
    {
        const auto list = QStringLiteral(
            "Inter-| sta-|   Quality        |   Discarded packets               | Missed | WE\n"
            " face | tus | link level noise |  nwid  crypt   frag  retry   misc | beacon | 22\n"
            " wlan0: 0000   58.  -52.  -256        0      0      0      0      0        0\n"
            "  wlp3: 0000    0     0     0         0      0      0      0      0        0");
        // The level is the number told, and its trailing point must not get in the way. A row of
        // zeros counts as no signal, and `wlan` must not match the beginning of `wlan0`.
        QCOMPARE(NetworkInterfaces::wifiSignal("wlan0", list), -52);
        QVERIFY(!NetworkInterfaces::wifiSignal("wlp3", list));
        QVERIFY(!NetworkInterfaces::wifiSignal("wlan", list));
    }

    void places_data()
    {
        QTest::addColumn<int>("status");
        QTest::addColumn<QByteArray>("answer");
        QTest::addColumn<QString>("expected");

        // The town serves as the city, the country code is put in capitals, and the coordinates
        // turn from text into numbers.
        QTest::newRow("everything known")
            << 200
            << QByteArray(R"([{"lat":"48.85","lon":"2.35","name":"City Hall","address":{)"
                          R"("road":"Rue","town":"Paris","state":"Île","postcode":"75004",)"
                          R"("country":"France","country_code":"fr"}}])")
            << R"({"city":"Paris","country":"France","countryCode":"FR","latitude":48.85,)"
               R"("longitude":2.35,"name":"City Hall","postalCode":"75004","state":"Île",)"
               R"("street":"Rue"})";
        // A single object is taken as well as a list. The empty name gives way to the part of
        // display_name before the first comma, and missing address parts are left out.
        QTest::newRow("a place without address")
            << 200
            << QByteArray(R"({"lat":"-1.5","lon":"2.5","name":"","display_name":"Sea, Earth"})")
            << R"({"latitude":-1.5,"longitude":2.5,"name":"Sea"})";
        // An empty list and an error object both arrive with status 200, and must both end as an
        // error with the same words.
        QTest::newRow("nothing found") << 200 << QByteArray("[]") << "No results found";
        QTest::newRow("nothing there")
            << 200 << QByteArray(R"({"error":"Unable to geocode"})") << "No results found";
        QTest::newRow("a broken service") << 503 << QByteArray() << "HTTP 503";
    }

    void places()
    {
        QFETCH(int, status);
        QFETCH(QByteArray, answer);
        QFETCH(QString, expected);
        QByteArray question;
        const HttpServer server([&](const HttpServer::Request& request) {
            question = request.path;
            return HttpServer::Answer { .status = status, .body = answer };
        });
        // The callback keeps a copy of `place`, and what it gives there reaches the wait below
        // through this one.
        const Answer<Outcome<Value>> place;
        Geocoder(server.url("")).find("Rue A & B", [place](const Outcome<Value>& outcome) {
            place.give(outcome);
        });
        const auto outcome = place.wait();
        QCOMPARE(outcome ? Json::text(outcome.value()) : outcome.errorText(), expected);
        // The ampersand must be escaped, or "B" would begin another parameter. Whatever follows
        // the limit is left open.
        QVERIFY2(question.startsWith("/search?q=Rue%20A%20%26%20B&limit=1&"), question.constData());
    }

    void theLocationServiceRefusesAndRestarts()
    {
        const auto refuse = [](const QString& refuses) {
            call("org.freedesktop.GeoClue2", "/org/freedesktop/GeoClue2/Manager",
                "org.freedesktop.GeoClue2.Mock.Refuse", { refuses });
        };
        refuse("true");
        QCOMPARE(m_sandbox->result("return (select(2, app.location.current()).message)"),
            "\"Location error: Not allowed\"");
        refuse("false");
        m_sandbox->run("app.location.watch('locationChanged', hear)");
        // The first event comes from the watch itself. After the restart the second one must
        // arrive without the script asking again.
        QTRY_COMPARE(m_sandbox->result("return #events"), "1");
        m_services.restart("org.freedesktop.GeoClue2");
        QTRY_COMPARE(m_sandbox->result("return #events"), "2");
    }

    void bluetoothDevicesComeAndGo()
    {
        const auto mock = [&](const QString& method, const QStringList& more = {}) {
            call("org.bluez", "/", "org.bluez.Mock." + method,
                QStringList { "hci0", "11:22:33:44:55:66" } + more);
        };
        // The phone is connected before anyone watches, so this connection must not be among the
        // events compared below.
        mock("AddDevice", { "Phone" });
        mock("ConnectDevice");
        m_sandbox->run("app.bluetooth.watch('deviceConnected', hear)"
                       "app.bluetooth.watch('deviceDisconnected', hear)");
        auto other = makeSandbox();
        other->run("app.bluetooth.watch('deviceConnected', hear)");
        // Also when it had connected before.
        mock("DisconnectDevice");
        mock("ConnectDevice");
        // Waiting here makes sure the connection has been noticed before the device leaves again.
        QTRY_COMPARE(other->run("return #events").integer(), 1);
        // The end of one plugin's watch must leave the other's alone: the disconnection that
        // follows is the third event in the first sandbox.
        other.reset();
        mock("DisconnectDevice");
        QTRY_COMPARE(m_sandbox->result("return events"),
            R"([{"address":"11:22:33:44:55:66","name":"Phone","type":"deviceDisconnected"},)"
            R"({"address":"11:22:33:44:55:66","name":"Phone","type":"deviceConnected"},)"
            R"({"address":"11:22:33:44:55:66","name":"Phone","type":"deviceDisconnected"}])");

        // The restarted service knows no devices, so the phone is added anew. The fourth event
        // shows that the watch has outlived the restart.
        m_services.restart("org.bluez");
        mock("AddDevice", { "Phone" });
        mock("ConnectDevice");
        QTRY_COMPARE(m_sandbox->run("return #events").integer(), 4);
    }

    void sound()
    {
        if (!DeviceServices::hasSoundServer())
            QSKIP("This desktop can't have PulseAudio");
        m_sandbox->run("app.audio.watch('defaultDeviceChanged', hear)");
        // A volume of 1.5 is cut to 1. The returned table relies on being filled from left to
        // right: isMuted is true before setMuted(false) and false after it.
        const auto code
            = "local a, names = app.audio, {}"
              "for _, d in ipairs(a.outputDevices()) do names[d.name] = d.id end "
              "for _, d in ipairs(a.inputDevices()) do names[#names + 1] = d.isDefault end "
              "a.setVolume(1.5) local loud = a.volume() a.setVolume(0.3) a.setMuted(true)"
              "return { loud, math.floor(a.volume() * 100), a.isMuted(), a.setMuted(false),"
              "a.isMuted(), a.setDefaultOutputDevice(1), #a.inputDevices() }";
        QCOMPARE(m_sandbox->result(code), "[1,30,true,true,false,true,1]");
        // Only the change of the default output may be heard; the changes of volume and muting
        // must not add events.
        QTRY_COMPARE(m_sandbox->result("return { events[1].scope, #events }"), "[\"output\",1]");
    }

    void readingAloud()
    {
        if (!DeviceServices::hasSoundServer())
            QSKIP("This desktop can't have PulseAudio");
        // An unknown voice and extreme settings must not keep the text from being spoken.
        QCOMPARE(
            m_sandbox->result("local a = app.audio return { #a.voices() > 0,"
                              "a.speak('One', { voice = 'nobody', rate = 400, volume = 2 }) }"),
            "[true,true]");

        const auto other = makeSandbox();
        QTimer impatience;
        // Any plugin's stopSpeaking ends the speech, also that of another. It is repeated because
        // the first call may come before the speaking has begun, and posted to the other plugin's
        // own queue, where its script belongs.
        connect(&impatience, &QTimer::timeout, this, [&] {
            other->api().queue()->post(
                [&] { other->api().engine().execute("app.audio.stopSpeaking()"); });
        });
        impatience.start(500);
        // The text is long enough that only an early end keeps it below the limit.
        const auto code = "local start = app.system.uptime()"
                          "return { app.audio.speak(('one hundred '):rep(100)),"
                          "app.system.uptime() - start < 30 }";
        QCOMPARE(m_sandbox->result(code), "[true,true]");
        // From here on the speech must end for other reasons than stopSpeaking.
        impatience.stop();

        // As when the plugin is switched off.
        QTimer::singleShot(1000, this, [&] { other->api().engine().askToEnd(); });
        QElapsedTimer time;
        time.start();
        other->result("return app.audio.speak(('one hundred '):rep(100))");
        QVERIFY(!time.hasExpired(30000));

        // The speech service is killed in the middle of the text, with no chance to report an end.
        // Only the time is checked afterwards, as the returned success may go either way.
        QTimer::singleShot(4000, this, [] {
            QFile number(qEnvironmentVariable("XDG_RUNTIME_DIR")
                + "/speech-dispatcher/pid/speech-dispatcher.pid");
            QVERIFY(number.open(QIODevice::ReadOnly));
            kill(pid_t(number.readAll().trimmed().toInt()), SIGKILL);
        });
        QVERIFY(m_sandbox->result(code).endsWith(",true]"));

        // The environment belongs to the whole test process, so the server is kept here and put
        // back for the cases that follow.
        const auto server = qgetenv("PULSE_SERVER");
        qputenv("PULSE_SERVER", "unix:/none");
        QCOMPARE(m_sandbox->result("return (select(2, app.audio.speak('One')).message)"),
            "\"Failed to start speaking: No output device found\"");
        qputenv("PULSE_SERVER", server);
    }

    void newDisks()
    {
        ScriptedVolumes volumes;
        m_sandbox->run("app.system.watch('volumeMount', hear)");
        // Mounted without a description, this one must not be told of. It comes first, so that it
        // would take the place of events[1] if it were.
        volumes.mount("/home/anna/.vault/open", {});
        volumes.mount("/media/anna/STICK", VolumeDescription { "STICK", false });
        QTRY_COMPARE(m_sandbox->result("return { events[1].name, #events }"), "[\"STICK\",1]");
        // The watch has to end before `volumes` does, which goes when this function returns, while
        // the sandbox would live on until cleanup.
        m_sandbox->unload();
    }

    void sessionEvents()
    {
        m_sandbox->run("for _, event in ipairs { 'sleep', 'screenLocked', 'screenUnlocked' } do "
                       "app.system.watch(event, hear) end");
        // Watching for sleep takes a delaying inhibitor, which gives plugins time to hear of it
        // before the machine goes down.
        QVERIFY(inhibitors().contains("delay"));
        const auto tell = [](const char* interface, bool isLocked) {
            auto signal = QDBusMessage::createSignal("/ScreenSaver", interface, "ActiveChanged");
            QDBusConnection::sessionBus().send(signal << isLocked);
        };
        // The same state told twice makes one event, and unlocking counts even when another
        // interface tells of it.
        tell("org.freedesktop.ScreenSaver", true);
        tell("org.freedesktop.ScreenSaver", true);
        tell("org.xfce.ScreenSaver", false);
        QTRY_COMPARE(m_sandbox->result("return events"),
            R"([{"type":"screenLocked"},{"type":"screenUnlocked"}])");
        call("org.freedesktop.login1", "/org/freedesktop/login1",
            "org.freedesktop.DBus.Mock.EmitSignal",
            { "org.freedesktop.login1.Manager", "PrepareForSleep", "b", "[<true>]" });
        QTRY_COMPARE(m_sandbox->result("return events[3]"), R"({"type":"sleep"})");
        // Once the plugins have heard, the delay must be given back, or it would hold up the
        // sleep.
        QTRY_VERIFY(!inhibitors().contains("delay"));
    }

    // The expected numbers are the loss in percent, then the shortest, average and longest time.
    void pingOutput_data()
    {
        QTest::addColumn<QString>("output");
        QTest::addColumn<QList<double>>("expected");

        // The fourth time, the deviation, is not read, and the next row does without it.
        QTest::newRow("answers") << "4 packets transmitted, 3 received, 25% packet loss, time 3ms\n"
                                    "rtt min/avg/max/mdev = 0.040/0.050/0.060/0.000 ms\n"
                                 << QList<double> { 25, 0.04, 0.05, 0.06 };
        QTest::newRow("another form")
            << "2 packets, 0.0% packet loss\nround-trip = 1/2/3 ms" << QList<double> { 0, 1, 2, 3 };
        // Output without any figures counts as everything lost.
        QTest::newRow("unknown host")
            << "ping: x: Name or service not known" << QList<double> { 100, 0, 0, 0 };
    }

    void pingOutput()
    {
        QFETCH(QString, output);
        const auto ping = Ping::read(output);
        const QList<double> numbers { ping.loss, ping.shortest, ping.average, ping.longest };
        QTEST(numbers, "expected");
    }

    void nameServers()
    {
        const auto path = m_container->path("resolv.conf");
        // Spaces, tabs and a trailing remark around an address are fine, and so is a last line
        // without an end. A line that is commented out, one without an address and one with a
        // longer keyword are passed over.
        Files::createFile(path,
            "# nameserver 9.9.9.9\n nameserver  \t1.1.1.1 # first\n"
            "nameserver\nnameservers 2.2.2.2\nnameserver ::1");
        QCOMPARE(HostNames::servers(path), QStringList({ "1.1.1.1", "::1" }));
        // Names go to servers in their ASCII form, while addresses stay as they are.
        QCOMPARE(HostNames::asServersKnowIt("münchen.de"), "xn--mnchen-3ya.de");
        QCOMPARE(HostNames::asServersKnowIt("::1"), "::1");
    }

private:
    // Ends with a slash, so that names can be appended and fileEvents can cut it off by its
    // length.
    QString folder() const { return m_container->path("watched") + '/'; }

    // Gives each sandbox its own `folder`, `events` and `hear`. The path is put between single
    // quotes in Lua, so it may contain neither these nor backslashes.
    std::unique_ptr<PluginSandbox> makeSandbox() const
    {
        auto sandbox = std::make_unique<PluginSandbox>();
        sandbox->run("folder = '" + folder()
            + "' events = {} function hear(event) events[#events + 1] = event end");
        return sandbox;
    }

    // Waits for the commands to end. A failing command marks the case as failed, but the
    // comparison only leaves this function, so the caller goes on.
    void shell(const QString& commands) const
    {
        QCOMPARE(runProcessSync("/bin/sh", { "-c", commands }, folder()).exitCode, 0);
    }

    /// "a: created modified, b: removed", whatever came together or one by one.
    QString fileEvents() const
    {
        // The map sorts by path and gathers the flags of all events for it. Whether `a` was told
        // modified and then created, or both at once, the result is "a: created modified".
        QMap<QString, QStringList> flags;
        const auto events = m_sandbox->run("return events").list().value_or(Value::List());
        for (const auto& event : events)
            flags[event["path"].text()->mid(folder().size())] += *event["flags"].textList();
        QStringList lines;
        for (auto item = flags.begin(); item != flags.end(); ++item) {
            QStringList inOrder;
            // A flag that isn't listed here would be dropped without notice.
            for (const auto* flag : { "created", "removed", "modified", "renamed", "metadata" }) {
                if (item->contains(flag))
                    inOrder.append(flag);
            }
            lines.append(item.key() + ": " + inOrder.join(' '));
        }
        return lines.join(", ");
    }

    // Calls a method on the system bus through gdbus, waits, and returns the reply as printed. The
    // arguments are in gdbus's text form, such as "true" or "[]". A failure is only logged, so it
    // shows in what the caller checks next.
    static QString call(const QString& service, const QString& path, const QString& method,
        const QStringList& arguments = {})
    {
        const auto result = runProcessSync("/usr/bin/gdbus",
            QStringList { "call", "--system", "-d", service, "-o", path, "-m", method }
                + arguments);
        if (result.exitCode != 0)
            qWarning("%s", qPrintable(result.output.value_or(QString())));
        return result.stdout.value_or(QString());
    }
    // Takes the methods of the mock's own interface, not those of the power service.
    static void power(const QString& method, const QStringList& arguments)
    {
        call("org.freedesktop.UPower", "/org/freedesktop/UPower",
            "org.freedesktop.DBus.Mock." + method, arguments);
    }
    // The printed list holds each lock's reason and mode, so callers can search it for either.
    static QString inhibitors()
    {
        return call("org.freedesktop.login1", "/org/freedesktop/login1",
            "org.freedesktop.login1.Manager.ListInhibitors");
    }

    // Members are built in this order and destroyed in reverse: the services are there before
    // anything that uses them. The first three last for the whole run, while the container and the
    // sandbox are replaced for each case.
    DeviceServices m_services;
    const GrantedPrivacy m_privacy;
    const PermissionAnswers m_answers { true };
    std::unique_ptr<TestContainer> m_container;
    std::unique_ptr<PluginSandbox> m_sandbox;
};

// Supplies the application object which the timers, the bus and the polling need. The moc file is
// included below because the class is defined in this source and not in a header.
QTEST_MAIN(DeviceModulesTest)
#include "DeviceModulesTest.moc"
