#pragma once

#include "TevoltaHelper/Protocol/PackedValues.h"
#include "TevoltaHelper/Protocol/RootHelperProtocol.h"

/// Binds the selectors that go over the link to the functions of the protocol. What an operation
/// takes and replies is read from its function's signature.
class HelperOperations {
public:
    using Answer = std::function<void(const Value::List& values)>;

    /// Carries out a call that came over the link; throws an AppError for an unknown selector and
    /// for arguments that don't fit, before anything is done.
    static void perform(RootHelperProtocol& helper, const QString& selector,
        const Value::List& arguments, Answer answer);

    /// `selector<&RootHelperProtocol::removeItemAtPath>()`
    template <auto Function> static QString selector() { return selectorOf(&call<Function>); }

private:
    using Call = void (*)(RootHelperProtocol&, const Value::List&, Answer);
    struct Operation {
        const char* selector;
        Call call;
    };
    static const Operation operations[];

    static QString selectorOf(Call call);

    template <auto Function>
    static void call(RootHelperProtocol& helper, const Value::List& values, Answer answer)
    {
        Signature<decltype(Function)>::call(Function, helper, values, std::move(answer));
    }

    template <class> struct Signature;
    template <class... Parameters> struct Signature<void (RootHelperProtocol::*)(Parameters...)> {
        using Function = void (RootHelperProtocol::*)(Parameters...);
        template <size_t Index>
        using Parameter = std::tuple_element_t<Index, std::tuple<std::decay_t<Parameters>...>>;
        static constexpr auto argumentCount = sizeof...(Parameters) - 1;

        static void call(
            Function function, RootHelperProtocol& helper, const Value::List& values, Answer answer)
        {
            [&]<size_t... Index>(std::index_sequence<Index...>)
            {
                PackedValues packed(values);
                std::tuple<Parameter<Index>...> arguments { packed.take<Parameter<Index>>()... };
                packed.finish();
                (helper.*function)(std::get<Index>(std::move(arguments))...,
                    replyThrough(std::move(answer), Parameter<argumentCount>()));
            }
            (std::make_index_sequence<argumentCount>());
        }
    };

    template <class... Values>
    static std::function<void(Values...)> replyThrough(
        Answer answer, std::function<void(Values...)>)
    {
        return [answer = std::move(answer)](
                   const Values&... values) { answer(PackedValues::pack(values...)); };
    }
};
