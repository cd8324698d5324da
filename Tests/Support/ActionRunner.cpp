/*
 * Runs menu items through the shared executor and brings their ends back to the main thread, where
 * the outcome and the count of open runs are kept without a lock. A test calls run(), or start()
 * and then waitForOutcome(). The action log belongs to the whole program, so its length at
 * construction marks where this object's part begins.
 */
#include "Tests/Support/ActionRunner.h"

#include "Core/Actions/MenuActionExecutor.h"
#include "Core/Logging/ActionLogger.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Tests/Support/Patience.h"

#include <QFileInfo>
#include <QTest>

namespace {

// Built with the first runner and kept until the program ends.
TestContainer& sharedContainer()
{
    static TestContainer container;
    return container;
}

}

ActionRunner::ActionRunner()
    : container(sharedContainer())
    , m_earlierLines(actionLogLines().size())
{
}

ActionRunner::~ActionRunner()
{
    if (!QTest::qWaitFor([this] { return m_runs == 0; }, patience))
        qWarning("%d actions didn't end", m_runs);
}

void ActionRunner::start(const MenuItem& item, const QStringList& selection)
{
    // Without this, waitForOutcome() would return at once with the outcome of an earlier run. If
    // several runs overlap, the last one to end leaves its outcome.
    outcome.reset();
    MenuContext context(m_folder.path(), selection);
    context.isDirectoryShown = isFolderShown;
    ++m_runs;
    MenuActionExecutor::shared().executeMenuItem(
        item, context, [this](const Outcome<void>& result) {
            // Some end on another thread.
            MainQueue::post([this, result] {
                outcome = result;
                --m_runs;
            });
        });
}

bool ActionRunner::waitForOutcome()
{
    return QTest::qWaitFor([this] { return outcome.has_value(); }, patience);
}

Outcome<void> ActionRunner::run(const MenuItem& item, const QStringList& selection)
{
    start(item, selection);
    if (!waitForOutcome())
        qFatal("The action \"%s\" didn't end", qUtf8Printable(item.title));
    // Dialogs about a failure are posted.
    QCoreApplication::processEvents();
    return *outcome;
}

QString ActionRunner::file(const QString& name, const QByteArray& contents)
{
    Files::makeFolder(QFileInfo(path(name)).path());
    Files::replaceContents(path(name), contents);
    return path(name);
}

QString ActionRunner::folder(const QString& name)
{
    Files::makeFolder(path(name));
    return path(name);
}

QString ActionRunner::names(const QString& folder) const
{
    return Files::list(folder.isEmpty() ? m_folder.path() : folder).join(' ');
}

// With 5 lines at construction and 7 now, the last 2 are returned.
QStringList ActionRunner::actionLog() const { return actionLogLines().mid(m_earlierLines); }

QStringList ActionRunner::actionLogLines() const
{
    const auto path = ActionLogger::shared().logFilePath();
    // No file counts as no lines, so a log that is created later is returned from its start.
    if (!Files::exists(path))
        return {};
    constexpr int timeLength = 24;
    QStringList lines;
    for (const auto& line :
        QString::fromUtf8(Files::contents(path)).split('\n', Qt::SkipEmptyParts))
        lines.append(line.mid(timeLength));
    return lines;
}
