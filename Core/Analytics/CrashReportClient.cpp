/*
 * Builds records of crashes, errors, hangs and sessions and hands them to an EventSender. start()
 * first sends what an earlier run left in the crash file, then installs the handler for this run
 * and lets a queue of its own check the main loop. All records go through capture(), which filters
 * them, shortens the home folder and adds the breadcrumbs and extra values gathered so far.
 */
#include "Core/Analytics/CrashReportClient.h"

#include "Core/Analytics/CrashHandler.h"
#include "Core/Data/AppPaths.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Queues/SerialQueue.h"

#include <QCoreApplication>
#include <QDir>
#include <QUrl>

using namespace std::chrono_literals;

namespace {

constexpr auto hangLimit = 2s;
constexpr int mostBreadcrumbs = 100;

QString address(const QString& dsn)
{
    // KEY@HOST/PROJECT becomes HOST/PROJECT/events. The key leaves the address and travels in the
    // header from authorization() instead.
    QUrl url(dsn);
    url.setUserInfo({});
    url.setPath(url.path() + "/events");
    return url.toString();
}

HttpHeaders authorization(const QString& dsn)
{
    HttpHeaders headers;
    headers.set("Authorization", "Bearer " + QUrl(dsn).userName());
    return headers;
}

QString levelName(Analytics::Level level)
{
    switch (level) {
    case Analytics::Level::Debug: return "debug";
    case Analytics::Level::Info: return "info";
    case Analytics::Level::Warning: return "warning";
    case Analytics::Level::Error: return "error";
    case Analytics::Level::Fatal: return "fatal";
    }
    Q_UNREACHABLE();
}

/// The text without the user's home folder, whose name is mostly the user's.
QString anonymous(QString text) { return text.replace(QDir::homePath(), "~"); }

Value anonymous(const Value& value)
{
    // Only a value that is text itself is changed.
    const auto text = value.text();
    return text ? Value(anonymous(*text)) : value;
}

/// One file for each program: application and extension may crash side by side.
QString crashFile()
{
    const auto folder = AppPaths::logsDirectory() + "/Crashes";
    Files::makeFolder(folder);
    const auto program = QCoreApplication::applicationFilePath().section('/', -1);
    return folder + '/' + program + ".crash";
}

}

CrashReportClient::CrashReportClient(Options options)
    : m_options(std::move(options))
    , m_sender(address(m_options.dsn), authorization(m_options.dsn))
{
}

void CrashReportClient::start()
{
    try {
        // Has to come before installCrashHandler(), which empties the same file when it opens it.
        reportEarlierCrash();
        installCrashHandler(crashFile(), m_options.release.value_or(QString()));
    } catch (const FileError&) {
        // Without the file there are no crash reports; everything else works.
    }
    capture({ .type = "session.start", .level = Analytics::Level::Info });
    QObject::connect(qApp, &QCoreApplication::aboutToQuit, qApp, [this] {
        capture({ .type = "session.end", .level = Analytics::Level::Info });
        // The process would be gone before the record is.
        m_sender.finish(m_options.farewellLimit);
    });
    watchMainLoop();
}

void CrashReportClient::reportEarlierCrash()
{
    const auto path = crashFile();
    if (!Files::exists(path))
        return;
    const auto report = QString::fromUtf8(Files::contents(path));
    Files::remove(path);
    // An empty file is the ordinary case: the handler creates it in advance, and a run without a
    // crash writes nothing into it.
    if (!report.isEmpty())
        capture({ .type = "crash", .level = Analytics::Level::Fatal, .message = report });
}

void CrashReportClient::watchMainLoop()
{
    struct Watch {
        // Set on the queue but cleared on the main thread, hence atomic. The queue alone touches
        // isReported.
        std::atomic<bool> isWaiting = false;
        bool isReported = false;
    };
    // Lives as long as the process.
    static auto* queue = new SerialQueue("net.brenlow.Tevolta.hangs");
    queue->repeat(hangLimit, [this, watch = std::make_shared<Watch>()] {
        // One tick posts a task to the main loop. If that hasn't run by the next tick, 2 seconds
        // later, the hang is reported. Further ticks stay silent until the task has run and a new
        // round begins, so a long hang gives one record.
        if (!watch->isWaiting.exchange(true)) {
            watch->isReported = false;
            MainQueue::post([watch] { watch->isWaiting = false; });
        } else if (!std::exchange(watch->isReported, true)) {
            capture({ .type = "hang", .message = QStringLiteral("The main loop doesn't answer") });
        }
    });
}

void CrashReportClient::capture(const Event& event, const QMap<QString, Value>& context)
{
    if (m_options.isDropped && m_options.isDropped(event))
        return;
    auto record = Value::dictionary({
        { "type", event.type },
        { "level", levelName(event.level) },
        { "timestamp", QDateTime::currentDateTimeUtc().toString(Qt::ISODateWithMs) },
        { "environment", m_options.environment },
        { "platform", QSysInfo::prettyProductName() },
    });
    if (event.message)
        record.insert("message", anonymous(*event.message));
    if (m_options.release)
        record.insert("release", *m_options.release);

    // Guards breadcrumbs and extra values, which any thread may change. The context stays in
    // m_extra: later records carry it, too, until a capture gives the same key a new value.
    std::scoped_lock lock(m_mutex);
    for (auto entry = context.begin(); entry != context.end(); ++entry)
        m_extra.insert(entry.key(), anonymous(entry.value()));
    Value extra = Value::Dictionary();
    for (auto entry = m_extra.begin(); entry != m_extra.end(); ++entry)
        extra.insert(entry.key(), entry.value());
    record.insert("extra", extra);
    record.insert("breadcrumbs", m_breadcrumbs);
    m_sender.send(record);
}

void CrashReportClient::addBreadcrumb(
    const QString& category, const QString& message, Analytics::Level level)
{
    std::scoped_lock lock(m_mutex);
    // With 100 in the list, the oldest makes room for the new one.
    if (m_breadcrumbs.size() == mostBreadcrumbs)
        m_breadcrumbs.removeFirst();
    m_breadcrumbs.append(Value::dictionary({ { "category", category },
        { "message", anonymous(message) }, { "level", levelName(level) } }));
}
