#include "Platform/Base/Files/Archive.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Web/HttpClient.h"
#include "TevoltaHelper/Service/RootHelper.h"

namespace {

constexpr auto downloadIdleLimit = std::chrono::seconds(300);

AppError refusal(const QString& text) { return { "RootHelper", -1, text }; }

/// Does the work on a thread of its own and replies what came of it.
template <class Result, class Work>
void answerLater(const RootHelperProtocol::Reply<Outcome<Result>>& reply, Work work)
{
    GlobalQueue::post([reply, work] { reply(Outcome<Result>::of(work)); });
}

/// What goes wrong in an archive has one code, and its reason as text.
template <class Work> auto withArchive(const char* logLine, Work&& work)
{
    try {
        return work();
    } catch (const AppError& error) {
        if (logLine)
            Log::info("[RootHelper] ", logLine, ": ", error);
        throw AppError("RootHelper", 1, error.text());
    }
}

QString parentOf(const QString& path)
{
    return path.section('/', 0, -2, QString::SectionSkipEmpty | QString::SectionIncludeLeadingSep);
}

/// Tar restores owners, as the command does for root; the other formats know none.
Archive::Owners ownersIn(const QString& archive)
{
    const auto format = Archive::formatOf(archive);
    const bool isTar = format != Archive::Format::Zip && format != Archive::Format::SevenZip;
    return isTar ? Archive::Owners::Restored : Archive::Owners::Caller;
}

void download(const HttpRequest& request)
{
    try {
        Files::makeFolder(parentOf(*request.file));
        const auto response = HttpClient::perform(request);
        if (!response.isSuccess()) {
            throw AppError(
                "RootHelper", response.status, "HTTP status " + QString::number(response.status));
        }
        Log::info("[RootHelper] File downloaded: ", *request.file);
    } catch (const FileError& error) {
        Log::info("[RootHelper] Failed to save downloaded file: ", error);
        throw;
    } catch (const AppError& error) {
        Log::info("[RootHelper] Download failed: ", error);
        throw;
    }
}

}

void RootHelper::extractArchiveAtPath(const QString& path, const QString& destination,
    std::optional<QString> password, Reply<Outcome<bool>> reply)
{
    answerLater<bool>(reply, [path, destination, password] {
        if (!Files::isFound(path))
            throw refusal("Archive file not found: " + path);
        Files::makeFolder(destination);
        withArchive("Failed to extract archive", [&] {
            Archive::extract(path, destination, password.value_or(QString()), ownersIn(path));
        });
        Log::info("[RootHelper] Archive extracted: ", path, " -> ", destination);
        return true;
    });
}

void RootHelper::compressArchiveWithSourcePath(const QString& sourcePath, const QString& toPath,
    std::optional<QString> password, Reply<Outcome<bool>> reply)
{
    answerLater<bool>(reply, [sourcePath, toPath, password] {
        if (!Files::isFound(sourcePath))
            throw refusal("Source path not found: " + sourcePath);
        Files::makeFolder(parentOf(toPath));
        if (password && !password->isEmpty() && !Archive::canHavePassword(toPath))
            throw refusal("Password protection is not supported for this archive format");
        withArchive("Failed to create archive",
            [&] { Archive::create(toPath, sourcePath, password.value_or(QString())); });
        Log::info("[RootHelper] Archive created: ", toPath);
        return true;
    });
}

void RootHelper::listArchiveAtPath(
    const QString& path, std::optional<QString> password, Reply<Outcome<QStringList>> reply)
{
    answerLater<QStringList>(reply, [path, password] {
        if (!Files::isFound(path))
            throw refusal("Archive file not found: " + path);
        const auto names = withArchive(
            nullptr, [&] { return Archive::list(path, password.value_or(QString())); });
        Log::info("[RootHelper] Archive listed: ", names.size(), " files in ", path);
        return names;
    });
}

void RootHelper::downloadFileFromURL(const QString& url, const QString& toPath,
    std::optional<TextDictionary> headers, Reply<Outcome<bool>> reply)
{
    answerLater<bool>(reply, [url, toPath, headers = headers.value_or(TextDictionary())] {
        if (!HttpRequest::isValidAddress(url))
            throw refusal("Invalid URL: " + url);
        HttpRequest request { .url = url, .idleLimit = downloadIdleLimit, .file = toPath };
        for (auto header = headers.begin(); header != headers.end(); ++header)
            request.headers.set(header.key(), header.value());
        download(request);
        return true;
    });
}
