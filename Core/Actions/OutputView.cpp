#include "Core/Actions/OutputView.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FreeName.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/ReadableText.h"

#include <QDateTime>
#include <QGuiApplication>
#include <QPlainTextEdit>
#include <QScreen>
#include <QTextBoundaryFinder>
#include <QTimer>

namespace {

constexpr int characterLimit = 30000;

/// Where the text ends after this many characters as a person counts them.
qsizetype endOfCharacters(const QString& text, int limit)
{
    if (text.size() <= limit)
        return text.size();
    // The finder looks at all of its text before the first answer. No character is this long.
    constexpr int longestCharacter = 16;
    const auto beginning = text.left(qsizetype(limit) * longestCharacter);
    QTextBoundaryFinder finder(QTextBoundaryFinder::Grapheme, beginning);
    for (int count = 0; count < limit; ++count) {
        if (finder.toNextBoundary() < 0)
            return beginning.size();
    }
    return finder.position();
}

}

bool isOutputCut(const QString& output)
{
    return endOfCharacters(output, characterLimit) < output.size();
}

void attachOutputView(Alert& alert, const QString& output, const QString& notice)
{
    if (output.trimmed().isEmpty())
        return;
    const auto end = endOfCharacters(output, characterLimit);
    const auto shown = end < output.size() ? output.left(end) + "\n\n" + notice : output;
    const bool hasFailed = alert.style == Alert::Style::Critical;
    alert.accessory = [shown, hasFailed]() -> QWidget* {
        auto* view = new QPlainTextEdit(shown);
        makeReadable(*view);
        view->setFont(Appearance::monospacedFont(11));
        const auto screenHeight = QGuiApplication::primaryScreen()->availableSize().height();
        view->setMinimumSize(460, std::min(320, screenHeight / 2));
        // Why a script failed stands last. The view gets its size only with the window.
        if (hasFailed)
            QTimer::singleShot(0, view, [view] { view->moveCursor(QTextCursor::End); });
        return view;
    };
}

std::optional<QString> writeFullOutput(const QString& output)
{
    // Another script may have ended in the same second, and its window still offers that file.
    const auto path = uniqueDestinationPath(Files::temporaryFolder()
        + QStringLiteral("/Tevolta-output-%1.txt").arg(QDateTime::currentSecsSinceEpoch()));
    try {
        Files::createFile(path, output.toUtf8(), 0600);
        return path;
    } catch (const std::exception& error) {
        Log::error("[MenuActionExecutor] 写完整输出失败: ", error);
        return std::nullopt;
    }
}
