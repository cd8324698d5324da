#include "Core/Updates/UpdateArchive.h"

#include "Core/Data/AppPaths.h"
#include "Core/Data/VersionComparator.h"
#include "Core/Updates/UpdateError.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Processes/Administrator.h"
#include "Platform/Base/Processes/ProcessRunner.h"
#include "Platform/Base/Values/UniqueId.h"
#include "Platform/Base/Web/HttpClient.h"

#include <QFile>
#include <QFileInfo>
#include <QLocale>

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
    const auto result = runProcessSync(program, arguments);
    return { Administrator::Answer::Ran, int(result.exitCode),
        result.stderr.value_or(QString()).trimmed() };
}

}

Disposable UpdateArchive::download(
    const AppcastItem& item, Progress progress, Completion completion)
{
    const auto archive = std::make_shared<const UpdateArchive>(item);
    const HttpRequest request {
        .url = item.url,
        .largestBody = item.update.length,
        .file = archive->m_path,
    };
    return HttpClient::send(
        request,
        [archive, completion, length = item.update.length](const Outcome<HttpResponse>& response) {
            completion(Outcome<std::shared_ptr<const UpdateArchive>>::of([&] {
                const auto error = errorAs<FileError>(response.error());
                if (error && error->code() == FileError::WriteOutOfSpace)
                    throw UpdateError(UpdateError::NoRoom,
                        QLocale().formattedDataSize(length, 1, QLocale::DataSizeSIFormat));
                // People know nothing of the file, but of the program's folder.
                if (error)
                    throw FileError(
                        FileError::Code(error->code()), error->systemError, AppPaths::container());
                const auto status = response.value().status;
                if (status != succeeded)
                    throw UpdateError(UpdateError::ServerFailed, QString::number(status));
                return archive;
            }));
        },
        [progress, length = item.update.length](
            qint64 received, qint64) { progress(double(received) / double(length)); });
}

UpdateArchive::UpdateArchive(AppcastItem item)
    : m_item(std::move(item))
    , m_path(AppPaths::tmpDirectory() + "/update-" + uniqueId() + ".tar.gz")
{
}

UpdateArchive::~UpdateArchive() { QFile::remove(m_path); }

bool UpdateArchive::install() const
{
    using Answer = Administrator::Answer;
    const auto program = Bundle::main().helperPrograms() + "/install-update";
    const QStringList arguments { m_path, m_item.update.version, m_item.update.build,
        m_item.signature };
    const auto answer = mayReplaceBundle() ? runDirectly(program, arguments)
                                           : Administrator::shared().run(program, arguments);
    if (answer.kind == Answer::Dismissed)
        return false;
    if (answer.kind != Answer::Ran)
        throw UpdateError(UpdateError::NoPermission);
    // An installation that was killed may have come that far.
    if (answer.exitCode == 0 || isInstalled(m_item.update.build))
        return true;
    if (answer.exitCode == SignedUpdate::refusalStatus)
        throw UpdateError(UpdateError::NotVerified);
    throw UpdateError(UpdateError::InstallationFailed,
        answer.errors.isEmpty() ? localized("安装程序意外退出。") : answer.errors);
}

bool UpdateArchive::isInstalled(const QString& build)
{
    const auto installed = Bundle(Bundle::main().path()).setting("CFBundleVersion");
    return installed && VersionComparator::compare(build, *installed) <= 0;
}
