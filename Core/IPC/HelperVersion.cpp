/*
 * Compares the installed helper with the bundled one and finds out whether it answers this
 * program. Builds and versions come from the property list embedded in each program, so neither
 * has to be started for that. Whether the helper serves this account shows only by connecting and
 * waiting for its greeting.
 */
#include "Core/IPC/HelperVersion.h"

#include "Core/Data/VersionComparator.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Processes/MessageSocket.h"
#include "Platform/Base/Queues/WaitUntil.h"
#include "Platform/Base/Values/EmbeddedPropertyList.h"
#include "TevoltaHelper/Protocol/HelperService.h"
#include "TevoltaHelper/Protocol/PermittedClients.h"

#include <unistd.h>

namespace {

QString bundledPath() { return Bundle::main().helperPrograms() + '/' + HelperService::name; }

// None when the program can't be read, has no such key, or holds an empty or unfilled text.
std::optional<QString> entry(const QString& program, const char* key)
{
    const auto information = EmbeddedPropertyList::read(program, EmbeddedPropertyList::information);
    const auto text = information ? (*information)[key].text() : std::nullopt;
    // "$(" is left when the build hasn't filled in a variable.
    if (!text || text->isEmpty() || text->contains("$("))
        return std::nullopt;
    return text;
}

constexpr auto build = "CFBundleVersion";
constexpr auto version = "CFBundleShortVersionString";

enum class Answer { None, Greeting, Refusal };

// None means that nobody fit to answer was reached, which may change with time. Refusal means that
// a root service was reached but sent something other than the greeting, or nothing.
Answer answer()
{
    try {
        auto socket = MessageSocket::connectTo(HelperService::socketPath());
        if (socket.peer().user != 0)
            return Answer::None;
        const bool isGreeting = socket.receive() == HelperService::greeting.toUtf8();
        return isGreeting ? Answer::Greeting : Answer::Refusal;
    } catch (const std::exception&) {
        return Answer::None;
    }
}

}

// Both files are needed; a program without its launchd list counts as missing and gets installed
// again.
bool HelperVersion::isInstalled()
{
    return Files::exists(HelperService::installedPath())
        && Files::exists(HelperService::launchdListPath());
}

std::optional<QString> HelperVersion::installedBuild()
{
    return entry(HelperService::installedPath(), build);
}

std::optional<QString> HelperVersion::bundledBuild() { return entry(bundledPath(), build); }

std::optional<QString> HelperVersion::installedVersion()
{
    return entry(HelperService::installedPath(), version);
}

std::optional<QString> HelperVersion::bundledVersion() { return entry(bundledPath(), version); }

bool HelperVersion::needsUpdate()
{
    if (!isInstalled())
        return true;
    const auto bundled = bundledBuild();
    // An installed build that can't be read counts as 0 and so as older than 42, say. An equal or
    // newer one is left alone. Without a bundled build there is nothing to compare, and the answer
    // is yes.
    return !bundled || VersionComparator::isLess(installedBuild().value_or("0"), *bundled);
}

bool HelperVersion::servesThisProgram()
{
    auto given = Answer::None;
    // A refusal ends the waiting as well, since only None is worth another try. The last answer is
    // kept to tell the two apart below.
    const auto hasAnswered = [&] { return (given = answer()) != Answer::None; };
    // One that was just installed, or comes back after a crash, needs a moment.
    constexpr auto longestStart = std::chrono::seconds(5);
    constexpr auto pause = std::chrono::milliseconds(100);
    return waitUntil(longestStart, hasAnswered, pause) && given == Answer::Greeting;
}

bool HelperVersion::isForOthersOnly()
{
    // Without a stored list nothing shows that others have set it up, so the answer is no.
    const auto clients = PermittedClients::stored();
    return clients && !clients->permits(getuid());
}
