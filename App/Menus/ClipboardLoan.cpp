/*
 * Reads the answer to a copy command from the clipboard and then puts the user's contents back.
 * The constructor notes the change count, whenAnswered reports the first sign of copied files, and
 * takePaths ends that wait, reads the paths and restores. From then until the deadline set in the
 * constructor, a second observer undoes answers that come too late to be used.
 */
#include "App/Menus/ClipboardLoan.h"

#include "Platform/Base/Files/FileAddress.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/Background.h"

using namespace std::chrono_literals;

namespace {

/// How file managers put copied files on the clipboard. Text alone came from one of their fields.
const QStringList fileLists { "text/uri-list", "x-special/gnome-copied-files" };

/// Nobody copies files by hand so soon after a click; what comes is an answer to our command.
constexpr auto latestAnswer = 500ms;

std::optional<QByteArray> copiedFiles()
{
    for (const auto& format : fileLists) {
        if (const auto addresses = Pasteboard::shared().data(format))
            return addresses;
    }
    return std::nullopt;
}

QStringList existingPaths(const QByteArray& addresses)
{
    QStringList paths;
    for (const auto& line : addresses.split('\n')) {
        // Trimming takes off the carriage return that ends each line of a URI list. Lines without
        // a local path are dropped.
        if (const auto path = FileAddress::localPath(QString::fromUtf8(line.trimmed())))
            paths.append(*path);
    }
    const auto look = [paths] {
        auto existing = paths;
        // Links that lead nowhere are files, too.
        existing.removeIf([](const QString& path) { return !Files::isTaken(path); });
        return existing;
    };
    // The menu waits for it.
    constexpr auto longestLook = 1s;
    // When the check takes longer than a second, all paths are returned unchecked.
    return answerWithin(longestLook, look).value_or(paths);
}

}

ClipboardLoan::ClipboardLoan(Pasteboard::Snapshot contents)
    : m_changeCount(Pasteboard::shared().changeCount())
    , m_contents(std::move(contents))
    , m_latestAnswer(latestAnswer)
{
}

ClipboardLoan::~ClipboardLoan() = default;

void ClipboardLoan::whenAnswered(std::function<void()> answered)
{
    Pasteboard::shared()
        .observeChanges([answered = std::move(answered)](bool isOurs) {
            if (!isOurs && copiedFiles())
                answered();
        })
        .disposedBy(m_answer);
}

std::optional<QStringList> ClipboardLoan::takePaths()
{
    // The first observer goes before anything is restored, so no further answer is announced for
    // paths already taken.
    m_answer.clear();
    auto& pasteboard = Pasteboard::shared();
    std::optional<QStringList> paths = QStringList();
    // An unchanged count gives an empty list, meaning that nothing was copied.
    if (pasteboard.changeCount() != m_changeCount) {
        const auto files = copiedFiles();
        paths = existingPaths(files.value_or(QByteArray()));
        // Files were copied but none has an existing path: the result is nothing, not an empty
        // list. A change that brought no files keeps the empty list.
        if (files && paths->isEmpty())
            paths.reset();
        pasteboard.restore(m_contents);
    }
    pasteboard
        .observeChanges([this, &pasteboard](bool isOurs) {
            if (!isOurs && copiedFiles())
                pasteboard.restore(m_contents);
        })
        .disposedBy(m_lateAnswers);
    // The time runs from the constructor: taken after 150 ms, the paths leave 350 ms for late
    // answers. The contents are kept until then because a late answer needs them restored again.
    MainQueue::postAfter(std::chrono::milliseconds(m_latestAnswer.remainingTime()), [this] {
        m_lateAnswers.clear();
        m_contents = {};
    }).disposedBy(m_lateAnswers);
    return paths;
}
