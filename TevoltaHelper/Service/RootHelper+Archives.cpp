#include "TevoltaHelper/Service/RootHelper.h"

// Archives and downloads aren't handled yet: every such call fails.

namespace {

std::exception_ptr notAvailable()
{
    return std::make_exception_ptr(AppError("RootHelper", -1, "Not available"));
}

}

void RootHelper::extractArchiveAtPath(
    const QString&, const QString&, std::optional<QString>, Reply<Outcome<bool>> reply)
{
    reply(notAvailable());
}

void RootHelper::compressArchiveWithSourcePath(
    const QString&, const QString&, std::optional<QString>, Reply<Outcome<bool>> reply)
{
    reply(notAvailable());
}

void RootHelper::listArchiveAtPath(
    const QString&, std::optional<QString>, Reply<Outcome<QStringList>> reply)
{
    reply(notAvailable());
}

void RootHelper::downloadFileFromURL(
    const QString&, const QString&, std::optional<TextDictionary>, Reply<Outcome<bool>> reply)
{
    reply(notAvailable());
}
