#pragma once

#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Desktop/Input/Pasteboard.h"

#include <functional>
#include <optional>
#include <QDeadlineTimer>
#include <QStringList>

/// Lends the clipboard to the file manager for one copy command. The user's own contents come back
/// afterwards, also when the file manager answers late.
class ClipboardLoan {
public:
    /// To be made before the copy command is given, with what is on the clipboard.
    explicit ClipboardLoan(Pasteboard::Snapshot contents);
    ~ClipboardLoan();
    ClipboardLoan(const ClipboardLoan&) = delete;
    ClipboardLoan& operator=(const ClipboardLoan&) = delete;

    /// Calls back once files have been copied, unless these are taken before.
    void whenAnswered(std::function<void()> answered);
    /// The existing files that have been copied since; nothing when what was copied has no path, as
    /// the trash. Gives the clipboard back.
    std::optional<QStringList> takePaths();

private:
    const qint64 m_changeCount;
    Pasteboard::Snapshot m_contents;
    const QDeadlineTimer m_latestAnswer;
    DisposeBag m_answer;
    DisposeBag m_lateAnswers;
};
