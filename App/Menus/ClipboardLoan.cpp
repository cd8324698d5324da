#include "App/Menus/ClipboardLoan.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/MainQueue.h"

#include <QUrl>

using namespace std::chrono_literals;

namespace {

const QString addressList = QStringLiteral("text/uri-list");

/// Nobody copies files by hand so soon after a click; what comes is an answer to our command.
constexpr auto latestAnswer = 500ms;

QStringList pathsOfAddresses(const QByteArray& addresses)
{
    QStringList paths;
    for (const auto& line : addresses.split('\n')) {
        const auto path = QUrl::fromEncoded(line.trimmed()).toLocalFile();
        if (!line.startsWith('#') && !path.isEmpty() && Files::exists(path))
            paths.append(path);
    }
    return paths;
}

/// One path on each line, perhaps quoted for a shell.
QStringList pathsOfLines(const QString& text)
{
    QStringList paths;
    for (const auto& line : text.split('\n')) {
        auto path = line.trimmed();
        if (path.size() >= 2 && path.startsWith('\'') && path.endsWith('\''))
            path = path.sliced(1, path.size() - 2).replace("'\\''", "'");
        if (path.startsWith('/') && Files::exists(path))
            paths.append(path);
    }
    return paths;
}

}

ClipboardLoan::ClipboardLoan()
    : m_changeCount(Pasteboard::shared().changeCount())
    , m_contents(Pasteboard::shared().snapshot())
    , m_latestAnswer(latestAnswer)
{
}

ClipboardLoan::~ClipboardLoan() = default;

QStringList ClipboardLoan::takePaths()
{
    auto& pasteboard = Pasteboard::shared();
    const auto paths = copiedPaths();
    if (pasteboard.changeCount() != m_changeCount)
        pasteboard.restore(m_contents);
    pasteboard
        .observeChanges([this, &pasteboard](bool isOurs) {
            if (!isOurs && pasteboard.data(addressList))
                pasteboard.restore(m_contents);
        })
        .disposedBy(m_lateAnswers);
    MainQueue::postAfter(std::chrono::milliseconds(m_latestAnswer.remainingTime()), [this] {
        m_lateAnswers.clear();
        m_contents = {};
    }).disposedBy(m_lateAnswers);
    return paths;
}

QStringList ClipboardLoan::copiedPaths() const
{
    const auto& pasteboard = Pasteboard::shared();
    if (pasteboard.changeCount() == m_changeCount)
        return {};
    if (const auto addresses = pasteboard.data(addressList))
        return pathsOfAddresses(*addresses);
    return pathsOfLines(pasteboard.text().value_or(QString()));
}
