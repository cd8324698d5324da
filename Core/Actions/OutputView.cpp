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

enum class Part { Beginning, End };

/// As many characters of it as the view shows, as a person counts them.
QString shownPart(const QString& text, Part part)
{
    if (text.size() <= characterLimit)
        return text;
    // The finder looks at all of its text before the first answer. No character is this long.
    constexpr int longestCharacter = 16;
    constexpr auto room = qsizetype(characterLimit) * longestCharacter;
    const bool isEnd = part == Part::End;
    const auto nearby = isEnd ? text.right(room) : text.left(room);
    QTextBoundaryFinder finder(QTextBoundaryFinder::Grapheme, nearby);
    if (isEnd)
        finder.toEnd();
    for (int count = 0; count < characterLimit; ++count) {
        if ((isEnd ? finder.toPreviousBoundary() : finder.toNextBoundary()) < 0)
            return nearby;
    }
    return isEnd ? nearby.sliced(finder.position()) : nearby.first(finder.position());
}

}

bool isOutputCut(const QString& output)
{
    return shownPart(output, Part::Beginning).size() < output.size();
}

void attachOutputView(Alert& alert, const QString& output, const QString& notice)
{
    if (output.trimmed().isEmpty())
        return;
    // Why a script failed stands last.
    const bool hasFailed = alert.style == Alert::Style::Critical;
    auto shown = shownPart(output, hasFailed ? Part::End : Part::Beginning);
    if (shown.size() < output.size())
        shown = hasFailed ? notice + "\n\n" + shown : shown + "\n\n" + notice;
    alert.accessory = [shown, hasFailed]() -> QWidget* {
        auto* view = new QPlainTextEdit(shown);
        makeReadable(*view);
        view->setFont(Appearance::monospacedFont(11));
        const auto screenHeight = QGuiApplication::primaryScreen()->availableSize().height();
        view->setMinimumSize(460, std::min(320, screenHeight / 2));
        // The view gets its size only with the window.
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
