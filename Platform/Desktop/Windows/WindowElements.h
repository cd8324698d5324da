#pragma once

#include "Platform/Base/Values/Value.h"
#include "Platform/Desktop/Windows/WindowControl.h"

#include <limits>
#include <memory>

/// What is inside the windows of any program, as it tells assistive technology. For one task at a
/// time: a program that has once left a question open isn't asked again. From any thread.
///
/// Failures are AppErrors with one of the codes below.
class WindowElements {
public:
    enum Failure {
        Refused = -25200,
        Gone = -25202,
        NoAnswer = -25204,
        NotSettable = -25205,
        NotPressable = -25206,
        NoValue = -25212,
    };

    /// Where a program keeps an element. Empty for a window whose program tells nothing.
    struct Element {
        QString service {};
        QString path {};
    };
    struct Facts {
        Element element {};
        /// "AXButton" and so on.
        QString role {};
        QString title {};
        QString identifier {};
        /// The kind of element and its state in the protocol's own numbers.
        quint32 roleNumber = 0;
        quint64 state = 0;
        /// Nothing when nobody has asked yet.
        std::optional<int> childCount {};
    };

    static std::unique_ptr<WindowElements> open();
    virtual ~WindowElements() = default;

    /// Also for a window whose program tells nothing. Fails when it doesn't answer at all.
    virtual Facts ofWindow(const WindowControl::Window& window, const WindowControl::Facts& facts)
        = 0;
    /// The first children; all are asked at once.
    virtual QList<Facts> children(
        const Facts& parent, qsizetype limit = std::numeric_limits<qsizetype>::max())
        = 0;
    /// None for a tab that another one covers: whoever looks for a field means the one in sight.
    QList<Facts> shownChildren(
        const Facts& parent, qsizetype limit = std::numeric_limits<qsizetype>::max());
    /// A text, a number, or 1 and 0 for what can be checked; null for elements without a value.
    virtual QList<Value> values(const QList<Facts>& elements) = 0;

    virtual Value value(const Element& element) = 0;
    virtual void setValue(const Element& element, const Value& value) = 0;
    virtual void press(const Element& element) = 0;
};
