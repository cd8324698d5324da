/*
 * Plays the privileged helper inside the test process. Asking for a proxy ends either in the
 * refusal that the behaviour names or in a Remote, whose file and launch operations first add a
 * line to the shared record and then fail, break the link or run the real RootHelper code with the
 * rights of the test. The behaviour is read again at each operation, so a test can change it after
 * a proxy was handed out. A Remote holds a plain reference to its ScriptedHelper, which therefore
 * has to outlive it.
 */
#include "Tests/Support/ScriptedHelper.h"

#include "Core/IPC/HelperConnection.h"
#include "Core/IPC/HelperInstaller.h"
#include "Platform/Base/Files/AbsolutePath.h"
#include "TevoltaHelper/Service/RootHelper.h"

using InstallError = HelperInstaller::InstallError;

namespace {

/// Folders are held open for the helper, so it gets other paths.
QString placesOf(const QStringList& paths)
{
    QStringList places;
    for (const auto& path : paths)
        places.append(placeOf(path));
    return places.join(", ");
}

}

/// The real operations in this process, with a record of those that actions use.
class ScriptedHelper::Remote : public RootHelper {
public:
    Remote(ScriptedHelper& script, ErrorHandler onError)
        : m_script(script)
        , m_onError(std::move(onError))
    {
    }

    void copyItemAtPath(const QString& path, const QString& toPath, bool modifyDate, OwnerId owner,
        OwnerId group, Reply<Outcome<void>> reply) override
    {
        if (proceeds("copyItem " + placeOf(path) + " → " + placeOf(toPath), reply))
            RootHelper::copyItemAtPath(path, toPath, modifyDate, owner, group, reply);
    }
    void createDirectoryAtPath(const QString& path, bool withParents, OwnerId owner, OwnerId group,
        Reply<Outcome<void>> reply) override
    {
        if (proceeds("createDirectory " + placeOf(path), reply))
            RootHelper::createDirectoryAtPath(path, withParents, owner, group, reply);
    }
    void removeItemAtPath(const QString& path, Reply<Outcome<void>> reply) override
    {
        if (proceeds("removeItem " + placeOf(path), reply))
            RootHelper::removeItemAtPath(path, reply);
    }
    void copyItemsAtPaths(const QStringList& paths, const QString& folder, OwnerId owner,
        OwnerId group, Reply<Outcome<void>> reply) override
    {
        if (proceeds("copyItems " + placesOf(paths) + " → " + behindLinks(folder), reply))
            RootHelper::copyItemsAtPaths(paths, folder, owner, group, reply);
    }
    void moveItemsAtPaths(const QStringList& paths, const QString& folder, OwnerId owner,
        OwnerId group, Reply<Outcome<void>> reply) override
    {
        if (proceeds("moveItems " + placesOf(paths) + " → " + behindLinks(folder), reply))
            RootHelper::moveItemsAtPaths(paths, folder, owner, group, reply);
    }
    void launchTaskWithTaskId(const QString& taskId, const QString& path,
        std::optional<QString> workingDirectory, std::optional<QStringList> arguments,
        std::optional<TextDictionary> environment, bool echoOutput, LaunchReply reply) override
    {
        // A launch is answered with three values instead of an Outcome, so a refusal is turned
        // into 1, an empty second value and the text of the error.
        const auto refuse
            = [reply](const Outcome<void>& outcome) { reply(1, {}, outcome.errorText()); };
        // Only the last part of the path is recorded: /usr/bin/tar gives "launchTask tar". The
        // task starts in the shared m_tasks, because the request to cancel it may come through
        // another Remote.
        if (proceeds("launchTask " + path.section('/', -1), refuse))
            m_script.m_tasks->launchTaskWithTaskId(
                taskId, path, workingDirectory, arguments, environment, echoOutput, reply);
    }
    void cancelTaskWithTaskId(const QString& taskId, Reply<> reply) override
    {
        // Doesn't pass through proceeds(), so cancelling is neither recorded nor touched by a
        // failing behaviour.
        m_script.m_tasks->cancelTaskWithTaskId(taskId, reply);
    }
    void launchAtPath(const QString& path, std::optional<QString> workingDirectory,
        std::optional<QStringList> arguments, std::optional<TextDictionary> environment,
        bool echoOutput, LaunchReply reply) override
    {
        const auto refuse
            = [reply](const Outcome<void>& outcome) { reply(1, {}, outcome.errorText()); };
        // The arguments are joined with spaces, so /usr/bin/tar with -x and a.tar is recorded as
        // "launch tar -x a.tar". Without arguments the space after the name remains.
        if (proceeds("launch " + path.section('/', -1) + ' '
                    + arguments.value_or(QStringList()).join(' '),
                refuse))
            RootHelper::launchAtPath(
                path, workingDirectory, arguments, environment, echoOutput, reply);
    }

private:
    /// Records the operation; false when it has been answered already.
    bool proceeds(const QString& operation, const Reply<Outcome<void>>& reply)
    {
        {
            // The lock ends before anything is answered or prepared. Those callbacks may ask for
            // operations(), which locks the same mutex, and it can't be locked twice by one
            // thread.
            std::scoped_lock lock(m_script.m_mutex);
            m_script.m_operations.append(operation);
        }
        switch (m_script.behaviour) {
        case Behaviour::OperationFails:
            reply(Outcome<void>::failure(AppError("RootHelper", 1, "The helper says no")));
            return false;
        // The reply isn't called here. The caller learns of the failure only through the error
        // handler that it gave when it asked for the proxy.
        case Behaviour::LinkBreaks:
            m_onError(std::make_exception_ptr(HelperLinkError(-2, "The link broke")));
            return false;
        // Besides Works this covers the behaviours that concern the connection: set after a proxy
        // was handed out, they let its operations run.
        default:
            if (m_script.prepare)
                m_script.prepare();
            return true;
        }
    }

    ScriptedHelper& m_script;
    const ErrorHandler m_onError;
};

// The shared tasks belong to a plain RootHelper rather than a Remote, so a launch passed on to it
// isn't recorded twice.
ScriptedHelper::ScriptedHelper(Behaviour behaviour)
    : behaviour(behaviour)
    , m_tasks(std::make_shared<RootHelper>())
{
}
ScriptedHelper::~ScriptedHelper() = default;

QStringList ScriptedHelper::operations() const
{
    std::scoped_lock lock(m_mutex);
    return m_operations;
}

void ScriptedHelper::getHelperConnection(ConnectionCompletion completion)
{
    // Runs before the behaviour is read, so it can still change how the request ends. Asking for a
    // proxy directly doesn't run it.
    if (whileAsked)
        whileAsked();
    // The proxy only shows how the request would end and is dropped afterwards. No operation is
    // called on it, so it needs no error handler. An error is passed on, and a null proxy becomes
    // a null connection.
    getHelperProxy({}, [completion](const Outcome<std::shared_ptr<RootHelperProtocol>>& proxy) {
        if (!proxy)
            completion(proxy.error());
        else
            completion(proxy.value() ? std::make_shared<HelperConnection>(QString()) : nullptr);
    });
}

void ScriptedHelper::getHelperProxy(ErrorHandler onError, ProxyCompletion completion)
{
    switch (behaviour) {
    case Behaviour::AuthorizationRefused:
        return completion(std::make_exception_ptr(InstallError(InstallError::Cancelled)));
    case Behaviour::InstallationFails:
        return completion(std::make_exception_ptr(InstallError(InstallError::Failed, "No")));
    // Not an error: the completion gets a null pointer as its value, which callers have to tell
    // from a failure.
    case Behaviour::NoConnection: return completion(std::shared_ptr<RootHelperProtocol>());
    default:
        // OperationFails and LinkBreaks get a working proxy too, as they show only at the first
        // operation. Each request makes a new Remote, which keeps the error handler of that
        // request.
        return completion(std::shared_ptr<RootHelperProtocol>(
            std::make_shared<Remote>(*this, std::move(onError))));
    }
}
