#pragma once

#include "Core/UI/ProgressPanel.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/Outcome.h"
#include "TevoltaHelper/Protocol/RootHelperProtocol.h"

#include <cerrno>
#include <tuple>

/// What a helper function replies, as a value: that of an outcome, or all values of another reply.
template <class Reply> struct HelperReply;

template <class Value> struct HelperReply<std::function<void(Outcome<Value>)>> {
    using Result = Value;
    static Outcome<Value> outcome(const Outcome<Value>& reply) { return reply; }
};

template <class... Values> struct HelperReply<std::function<void(Values...)>> {
    using Result = std::tuple<Values...>;
    static Outcome<Result> outcome(const Values&... values) { return Result(values...); }
};

template <class Function> struct HelperFunction;

template <class... Parameters> struct HelperFunction<void (RootHelperProtocol::*)(Parameters...)> {
    using Reply = std::tuple_element_t<sizeof...(Parameters) - 1, std::tuple<Parameters...>>;
};

/// Passes the helper to the work, or the reason why there is none to the other. Either runs on a
/// background queue; a link that breaks during the work counts as a failure, too.
void withHelper(std::function<void(RootHelperProtocol& helper)> work,
    std::function<void(const std::exception_ptr& error)> fail);

/// Has the administrator asked first when the helper isn't there yet: a progress panel that opens
/// meanwhile would cover the question. Throws why there is none. Never on the main thread.
void requireHelper();

/// How an action ends that asked for the helper and got this error, or neither.
std::exception_ptr withoutHelper(const std::exception_ptr& error);

/// Does the error tell that nobody could be asked, rather than that the helper failed?
bool isHelperMissing(const std::exception_ptr& error);

/// Of those, what the user has declined, or has read from the installation already.
bool isKnownToUser(const std::exception_ptr& error);

/// The helper's failure, told so that people know why their password didn't help.
std::exception_ptr failureOfHelper(const std::exception_ptr& error);

/// Ends a script, or a copy, move or deletion, of the helper.
void callOffHelper(const QString& taskId);

/// Has a function of the privileged helper run.
template <auto function, class... Arguments> auto startHelper(const Arguments&... arguments)
{
    using Reply = HelperReply<typename HelperFunction<decltype(function)>::Reply>;
    // Reply, broken link and missing helper may race: the first answer counts, and another may come
    // after this call has returned.
    const Answer<Outcome<typename Reply::Result>> answer;
    withHelper(
        [=](RootHelperProtocol& helper) {
            (helper.*function)(arguments...,
                [answer](const auto&... reply) { answer.give(Reply::outcome(reply...)); });
        },
        [answer](const std::exception_ptr& error) { answer.give(error); });
    return answer;
}

/// The same, and waits for its reply. Throws its failure, or why there is no helper. Never on the
/// main thread.
template <auto function, class... Arguments> auto askHelper(const Arguments&... arguments)
{
    const auto reply = startHelper<function>(arguments...).wait();
    if (reply.error())
        std::rethrow_exception(failureOfHelper(reply.error()));
    return reply.value();
}

/// The same for a copy, move or deletion, which fails with ECANCELED when the user cancels the
/// panel.
template <auto function, class... Arguments>
void askHelperUnder(
    const ProgressPanel& panel, const QString& taskId, const Arguments&... arguments)
{
    if (panel.isCancelled())
        throw FileError::fromSystem(FileError::Access::Writing, ECANCELED, taskId);
    const auto answer = startHelper<function>(arguments...);
    // Again and again, since the work may be about to begin.
    while (!answer.wait(std::chrono::milliseconds(200))) {
        if (panel.isCancelled())
            callOffHelper(taskId);
    }
    if (const auto error = answer.wait().error())
        std::rethrow_exception(failureOfHelper(error));
}
