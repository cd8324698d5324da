/*
 * Asks about paths on GlobalQueue and keeps those for which the answer was yes before a common
 * deadline. The two public functions differ only in the question. A folder that answers too late
 * is therefore in neither result.
 */
#include "Platform/Base/Files/FoldersInReach.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/GlobalQueue.h"

#include <cerrno>
#include <QFileInfo>

using namespace std::chrono_literals;

namespace {

/// Those for which the look has said yes in time.
QStringList confirmed(const QStringList& paths, bool (*look)(const QString& path))
{
    constexpr auto longestWait = 1s;
    const auto end = std::chrono::steady_clock::now() + longestWait;
    QList<Answer<bool>> looks;
    for (const auto& path : paths) {
        const Answer<bool> answer;
        GlobalQueue::post([path, look, answer] { answer.give(look(path)); });
        looks.append(answer);
    }
    QStringList confirmed;
    for (qsizetype index = 0; index < paths.size(); ++index) {
        // One deadline serves all: if the first look takes 700 ms, 300 ms are left for the rest,
        // and past the end the wait is 0.
        const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(
            end - std::chrono::steady_clock::now());
        if (looks[index].wait(std::max(left, 0ms)).value_or(false))
            confirmed.append(paths[index]);
    }
    return confirmed;
}

}

QStringList foldersInReach(const QStringList& paths)
{
    return confirmed(paths, [](const QString& path) { return QFileInfo(path).isDir(); });
}

QStringList missingFolders(const QStringList& paths)
{
    // Other errors, such as EACCES, don't prove that nothing is there.
    return confirmed(
        paths, [](const QString& path) { return !Files::isTaken(path) && errno == ENOENT; });
}
