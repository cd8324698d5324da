/*
 * Tests the registry that ties Lua handles to C++ objects, using a small module made for it. Each
 * sandbox gets two hidden Lua functions, one that registers a callback as a handle and one that
 * lists the handles. A counter of living objects shows whether stopping, cleaning up and unloading
 * really let go of them. The second case delivers events from another thread while scripts run, so
 * the list of addresses is shared under a mutex.
 */
#include "Core/LuaAPI/HandleRegistry.h"

#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/TestContainer.h"

#include <QTest>
#include <thread>

namespace {

/// A handle of the test's own module. It is registered as long as it lives.
struct Bell {
    explicit Bell(LuaFunction callback)
        : callback(std::move(callback))
    {
        ++count;
    }
    ~Bell() { --count; }

    LuaFunction callback;
    // Atomic, because handles may be made and destroyed on other threads than the one that reads
    // it.
    inline static std::atomic<int> count = 0;
};

HandleRegistry<Bell>& bells()
{
    // Never deleted, so it is still there for whatever runs while the program exits.
    static auto* registry = new HandleRegistry<Bell>({
        .type = "PowerWatcher",
        .idKey = "__bell_id",
        .idPrefix = "bell_",
        .stopFunction = "__bell_stop",
        .limit = 2,
        .limitMessage = "Maximum bell limit reached (2)",
        .logTag = "[Bell]",
        .plural = "bells",
    });
    return *registry;
}

}

class HandleRegistryTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void init()
    {
        m_sandbox = std::make_unique<PluginSandbox>();
        install(*m_sandbox);
    }
    void cleanup() { m_sandbox.reset(); }

    void handlesHaveALife()
    {
        LogRecorder log;
        // The third bell exceeds the limit of two. A plain table with the same type and id can
        // stop the handle, after which stopping the handle itself fails, one is listed and there
        // is room for another. The last pattern turns every hex digit into X, so "bell_" and eight
        // digits become "XXll_XXXXXXXX"; the b and e of the prefix are hex digits too.
        const auto code = R"lua(
            a, b = bell(ring), bell(ring)
            local _, full = bell(ring)
            local copy = {__type = a.__type, __bell_id = a.__bell_id}
            return {full.message, a.stop(copy), (select(2, a:stop()).message:gsub('_.*', '')),
                #bells(), (bell(ring).__bell_id:gsub('%x', 'X'))}
        )lua";
        QCOMPARE(m_sandbox->result(code),
            R"json(["Maximum bell limit reached (2)",true,"Watcher not found: bell",1,"XXll_XXXXXXXX"])json");

        PluginSandbox other;
        install(other);
        const auto id = m_sandbox->run("return b.__bell_id").text().value();
        // An id is only good in the plugin that got it, even if another one learns it.
        QCOMPARE(other.result("return select(2, __bell_stop('" + id + "')).message"),
            "\"Watcher not found: " + id + '"');
        // What is left is b and the bell made at the end of the script.
        QCOMPARE(Bell::count, 2);

        // After a failed run the module must work again.
        m_sandbox->onQueue([&] { m_sandbox->api().runCleanupHandlers(); });
        QVERIFY(log.contains("[Bell] Cleaned up 2 bells"));
        QCOMPARE(Bell::count, 0);
        QCOMPARE(m_sandbox->result("bell(ring) return #bells()"), "1");
        m_sandbox->unload();
        QCOMPARE(Bell::count, 0);
    }

    void eventsReachLivingHandlesOnly()
    {
        // They come from other threads while the main script still runs.
        std::atomic<bool> isRinging = true;
        // Copies the addresses and gives the lock back before it delivers, so that making a bell
        // never waits for a delivery. Addresses are never taken off the list, so stopped and
        // unloaded handles are rung too, and the registry has to ignore them.
        std::thread ringer([&] {
            while (isRinging) {
                std::unique_lock lock(m_mutex);
                const auto addresses = m_addresses;
                lock.unlock();
                for (const auto& address : addresses)
                    bells().deliver(address, { "ring" });
            }
        });
        // The long loop leaves time for events to pour in while the script runs. They have to wait
        // for its end, so it still returns 0, and by then the second handle is stopped and its
        // callback must not be called.
        const auto code = R"lua(
            rung = 0
            local live = bell(function(event) rung = rung + 1 end)
            local stopped = bell(function() error('called after its end') end)
            for i = 1, 1e6 do end
            stopped:stop()
            return rung
        )lua";
        QCOMPARE(m_sandbox->result(code), "0");
        QTRY_VERIFY(m_sandbox->run("return rung").integer().value() > 0);
        // Unloads while the other thread is still ringing, which is the hard case for the
        // registry.
        m_sandbox->unload();
        isRinging = false;
        ringer.join();
        QCOMPARE(Bell::count, 0);
    }

private:
    void install(PluginSandbox& sandbox)
    {
        sandbox.onQueue([&] {
            auto& api = sandbox.api();
            bells().install(api);
            api.registerHiddenFunctions({
                { .name = "bell",
                    .handler
                    = [this](LuaPluginAPI& api, const LuaArguments& arguments) -> LuaResult {
                        if (bells().isFull(api))
                            return bells().limitFailure();
                        const auto address = bells().newAddress(api);
                        auto bell = std::make_shared<Bell>(arguments.function(0).value());
                        // Held until the bell is added, so the ringing thread can't see the
                        // address before the registry knows it.
                        std::scoped_lock lock(m_mutex);
                        m_addresses.append(address);
                        return bells().add(address, std::move(bell));
                    } },
                { .name = "bells",
                    .handler = [](LuaPluginAPI& api, const LuaArguments&) -> LuaResult {
                        return bells().list(api, [](const QString& id, const Bell&) { return id; });
                    } },
            });
            api.engine().execute("function ring() end");
        });
    }

    TestContainer m_container;
    std::unique_ptr<PluginSandbox> m_sandbox;
    std::mutex m_mutex;
    QList<HandleAddress> m_addresses;
};

QTEST_MAIN(HandleRegistryTest)
#include "HandleRegistryTest.moc"
