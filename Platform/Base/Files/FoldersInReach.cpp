#include "Platform/Base/Files/FoldersInReach.h"

#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/GlobalQueue.h"

#include <QFileInfo>

using namespace std::chrono_literals;

QStringList foldersInReach(const QStringList& paths)
{
    constexpr auto longestWait = 1s;
    const auto end = std::chrono::steady_clock::now() + longestWait;
    QList<Answer<bool>> looks;
    for (const auto& path : paths) {
        const Answer<bool> isThere;
        GlobalQueue::post([path, isThere] { isThere.give(QFileInfo(path).isDir()); });
        looks.append(isThere);
    }
    QStringList inReach;
    for (qsizetype index = 0; index < paths.size(); ++index) {
        const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(
            end - std::chrono::steady_clock::now());
        if (looks[index].wait(std::max(left, 0ms)).value_or(false))
            inReach.append(paths[index]);
    }
    return inReach;
}
