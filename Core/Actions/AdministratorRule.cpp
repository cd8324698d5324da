#include "Core/Actions/AdministratorRule.h"

#include "Core/Actions/ActionFolder.h"
#include "Core/Actions/Consequence.h"
#include "Core/Actions/DisplayTitle.h"
#include "Core/Actions/HelperCall.h"
#include "Core/Actions/KnownItems.h"
#include "Core/Actions/MenuActionError.h"
#include "Core/Data/MenuItem.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/HeldFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Outcome.h"
#include "Platform/Desktop/Dialogs/Alert.h"

#include <cerrno>
#include <QFileInfo>
#include <QMap>
#include <QRegularExpression>
#include <utility>

namespace {

bool isRefusal(int systemError) { return systemError == EACCES || systemError == EPERM; }

bool isCancellation(const std::exception_ptr& error)
{
    const auto actionError = errorAs<MenuActionError>(error);
    return actionError && actionError->reason == MenuActionError::Cancelled;
}

/// A file in the folder, say, or the copy of one on a full disk: its name doesn't tell what has
/// become of the rest. That the folder around the item has gone says enough.
bool namesAnother(const QString& item, const std::exception_ptr& failure)
{
    const auto error = errorAs<FileError>(failure);
    return error && QFileInfo(error->path).fileName() != QFileInfo(item).fileName()
        && !item.startsWith(error->path + '/');
}

QString withoutNames(QString text)
{
    // The quotation marks of both languages.
    static const QRegularExpression names(QStringLiteral("[\u300c\u201c].*?[\u300d\u201d]"),
        QRegularExpression::DotMatchesEverythingOption);
    return text.remove(names);
}

/// What failed of several items, told as one failure with their names: people may delete the
/// originals of what they believe to be copied, or believe that nothing was moved.
class Failures {
public:
    explicit Failures(const QStringList& allItems)
        : m_isOfSeveral(allItems.size() > 1)
    {
    }

    void add(const QString& path, const std::exception_ptr& failure)
    {
        m_items.append(path);
        m_last = failure;
        // Those of one kind differ only in the item that they name.
        const auto error = errorAs<FileError>(m_last);
        const int number = !error ? 0 : error->isFailureOfDisk() ? EIO : error->systemError;
        const auto text = errorText(m_last);
        m_reasons.insert({ number, error ? QString() : withoutNames(text) }, text);
    }

    /// What the user has left as it is. By itself that is no failure.
    void addDeclined(const QStringList& paths)
    {
        if (!m_items.isEmpty())
            m_items.append(paths);
    }

    std::exception_ptr asOne() const
    {
        if (m_items.isEmpty() || (!m_isOfSeveral && !namesAnother(m_items.last(), m_last)))
            return m_last;
        return std::make_exception_ptr(failureOfSeveral(m_reasons.values().join('\n'), m_items));
    }

private:
    const bool m_isOfSeveral;
    QStringList m_items;
    std::exception_ptr m_last;
    QMap<std::pair<int, QString>, QString> m_reasons;
};

/// What in the folder refused, of which the question names only the folder itself.
QString reasonInside(const QString& folder, const std::exception_ptr& refusal)
{
    const auto error = errorAs<FileError>(refusal);
    return error && error->path.startsWith(folder + '/') ? "\n\n" + error->text() : QString();
}

bool askRetryAsAdministrator(
    const MenuItem& item, const QStringList& refused, const QString& reason)
{
    const Alert question {
        .message = localized("「%@」需要管理员权限", displayTitle(item)),
        .detail = localized("当前操作因权限不足失败，是否以管理员身份重试？") + "\n\n"
            + consequence(item, refused.size()) + "\n\n" + whichItems(refused) + reason,
        .style = Alert::Style::Warning,
        .buttons = { localized("以管理员身份重试"), localized("取消") },
        // It may open while the user works on something else.
        .warnsOfLoss = true,
    };
    return question.ask() == 0;
}

}

void requireHelperFor(const MenuItem& item, const QStringList& paths, const HeldFolders& held)
{
    std::optional<KnownItems> known;
    waitForAnswer(item, [&] { known.emplace(paths); });
    requireHelperFor(item, paths, held, *known);
}

void requireHelperFor(const MenuItem& item, const QStringList& paths, const HeldFolders& held,
    const KnownItems& known)
{
    requireHelper();
    waitForAnswer(item, [&] {
        requireOfAll(paths, [&] {
            known.requireSame();
            held.refuseLinksOfOthers(paths);
        });
    });
}

bool isPermissionError(const std::exception_ptr& error)
{
    if (const auto fileError = errorAs<FileError>(error)) {
        return fileError->code() == FileError::WriteNoPermission
            || fileError->code() == FileError::ReadNoPermission
            || isRefusal(fileError->systemError);
    }
    const auto appError = errorAs<AppError>(error);
    if (!appError)
        return false;
    if (appError->domain() == "NSPOSIXErrorDomain")
        return isRefusal(appError->code());
    return appError->domain() == "NSCocoaErrorDomain"
        && (appError->code() == FileError::WriteNoPermission
            || appError->code() == FileError::ReadNoPermission);
}

void performWithRights(const MenuItem& item, const QStringList& paths, const HeldFolders& held,
    const std::function<void(const QString&)>& asUser,
    const std::function<void(const QStringList&)>& asRoot,
    const std::function<void()>& beforeQuestion)
{
    if (item.execPrivilege == ExecPrivilege::root) {
        const auto done = Outcome<void>::of([&] {
            if (beforeQuestion)
                beforeQuestion();
            requireHelperFor(item, paths, held);
            asRoot(paths);
        });
        // Of several items it names those that weren't finished.
        if (paths.size() == 1 && namesAnother(paths.first(), done.error()))
            throw failureOfSeveral(done.errorText(), paths);
        return done.value();
    }

    QStringList refused;
    std::exception_ptr refusal;
    QString reason;
    Failures failures(paths);
    for (const auto& path : paths) {
        try {
            asUser(path);
        } catch (...) {
            const auto failure = std::current_exception();
            if (isCancellation(failure)) {
                // Nobody has heard of these, and whoever does the rest later takes them for done.
                for (const auto& earlier : refused)
                    failures.add(earlier, refusal);
                failures.addDeclined(paths.mid(paths.indexOf(path)));
                throwFailure(failures.asOne(), failure);
            }
            if (!isPermissionError(failure)) {
                failures.add(path, failure);
                continue;
            }
            refused.append(path);
            refusal = failure;
            if (reason.isEmpty())
                reason = reasonInside(path, failure);
        }
    }
    if (beforeQuestion)
        beforeQuestion();
    const auto retried = Outcome<void>::of([&] {
        if (refused.isEmpty())
            return;
        const KnownItems known(refused);
        if (!askRetryAsAdministrator(item, refused, reason))
            throw MenuActionError(MenuActionError::Cancelled);
        requireHelperFor(item, refused, held, known);
        asRoot(refused);
    });
    auto failedRetry = retried.error();
    if (isHelperMissing(failedRetry))
        failures.addDeclined(refused);
    // Of several items it names those that weren't finished.
    else if (failedRetry && refused.size() == 1)
        failures.add(refused.first(), std::exchange(failedRetry, nullptr));
    throwFailure(failures.asOne(), failedRetry);
}

MenuActionError failureOfSeveral(const QString& reasons, const QStringList& unfinished)
{
    Log::error("[MenuActionExecutor] Not finished:\n", unfinished.join('\n'));
    auto text = reasons + "\n\n" + localized("%d 个项目没有完成：", unfinished.size()) + '\n'
        + whichItems(unfinished);
    // Among hundreds that are there nobody finds what is missing.
    if (unfinished.size() > mostLines)
        text += "\n\n" + localized("点击「查看日志」可以看到全部名称。");
    return MenuActionError(MenuActionError::OperationFailed, text);
}

void requireOfAll(const QStringList& items, const std::function<void()>& check)
{
    try {
        check();
    } catch (const AppError& error) {
        if (items.size() < 2)
            throw;
        throw failureOfSeveral(error.text(), items);
    }
}

void throwFailure(const std::exception_ptr& earlier, const std::exception_ptr& later)
{
    // Who has stopped a deletion has to know that a part has gone.
    const auto declined = errorAs<MenuActionError>(later);
    const bool isToTell = !isKnownToUser(later) || (declined && !declined->detail.isEmpty());
    if (earlier && later && isToTell) {
        throw MenuActionError(
            MenuActionError::OperationFailed, errorText(later) + "\n\n" + errorText(earlier));
    }
    if (const auto failure = earlier ? earlier : later)
        std::rethrow_exception(failure);
}

void forEachAsRoot(const QStringList& paths, const std::function<void(const QString&)>& step)
{
    // Whoever has asked for the rights names a single one, maybe among others.
    if (paths.size() == 1)
        return step(paths.first());
    Failures failures(paths);
    for (const auto& path : paths) {
        try {
            step(path);
        } catch (...) {
            if (isHelperMissing(std::current_exception()))
                throw;
            failures.add(path, std::current_exception());
        }
    }
    if (const auto failure = failures.asOne())
        std::rethrow_exception(failure);
}
