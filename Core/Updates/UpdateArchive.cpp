#include "Core/Updates/UpdateInstallation.h"

#include "Core/Data/AppPaths.h"
#include "Core/Updates/UpdateError.h"
#include "Platform/Base/Administrator.h"
#include "Platform/Base/Answer.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/ChildProcess.h"
#include "Platform/Base/FileManager.h"
#include "Platform/Base/HttpClient.h"

#include <QDir>
#include <QFileInfo>
#include <QUuid>

namespace {

constexpr int succeeded = 200;

/// May this user exchange the bundle without help?
bool mayReplaceBundle()
{
    const QFileInfo bundle(QFileInfo(Bundle::main().path()).path());
    return bundle.isWritable() && QFileInfo(bundle.path()).isWritable();
}

Administrator::Answer runDirectly(const QString& program, const QStringList& arguments)
{
    ChildProcess::Options options;
    options.program = program;
    options.arguments = arguments;
    Answer<ChildProcess::Result> end;
    ChildProcess::start(options, [end](const ChildProcess::Result& result) { end.give(result); });
    const auto result = end.wait();
    return { Administrator::Answer::Ran, result.exitCode, QString::fromUtf8(result.errors).trimmed() };
}

bool install(const QString& archive, const AppcastItem& item)
{
    using Answer = Administrator::Answer;
    const auto program = Bundle::main().helperPrograms() + "/install-update";
    const QStringList arguments { archive, item.update.version, item.update.build, item.signature };
    const auto answer = mayReplaceBundle() ? runDirectly(program, arguments)
                                           : Administrator::shared().run(program, arguments);
    if (answer.kind == Answer::Dismissed)
        return false;
    if (answer.kind != Answer::Ran)
        throw UpdateError(UpdateError::NoPermission);
    if (answer.exitCode != 0)
        throw UpdateError(UpdateError::InstallationFailed, answer.errors);
    return true;
}

}

Disposable UpdateInstallation::start(const AppcastItem& item, Progress progress,
    std::function<void()> downloaded, Completion completion)
{
    const auto archive = AppPaths::tmpDirectory() + "/update-"
        + QUuid::createUuid().toString(QUuid::WithoutBraces) + ".tar.gz";
    const HttpRequest request {
        .url = item.url,
        .largestBody = item.update.length,
        .file = archive,
    };
    return HttpClient::send(
        request,
        [=](const Outcome<HttpResponse>& response) {
            completion(Outcome<bool>::of([&] {
                const auto status = response.value().status;
                if (status != succeeded)
                    throw UpdateError(UpdateError::ServerFailed, QString::number(status));
                downloaded();
                const auto isInstalled = Outcome<bool>::of([&] { return install(archive, item); });
                FileManager::remove(archive);
                return isInstalled.value();
            }));
        },
        [=, length = item.update.length](qint64 received, qint64) {
            progress(double(received) / double(length));
        });
}
