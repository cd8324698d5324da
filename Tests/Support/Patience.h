#pragma once

#include <QTest>

/// How many milliseconds a test waits for what has to come: enough for a fully loaded machine.
inline constexpr int patience = 60'000;

/// Waits until the condition is true, or the test has failed anyway. Once is enough, since some are
/// true for a moment only.
template <class Condition> bool comesTrue(Condition condition)
{
    bool isTrue = false;
    const auto isOver = [&] { return (isTrue = condition()) || QTest::currentTestFailed(); };
    return QTest::qWaitFor(isOver, patience) && isTrue;
}

// Qt's own give up after five seconds.
#undef QTRY_VERIFY
#define QTRY_VERIFY(condition)                                                                     \
    QVERIFY2(comesTrue([&] { return bool(condition); }), "Never true: " #condition)
#undef QTRY_COMPARE
#define QTRY_COMPARE(actual, expected)                                                             \
    do {                                                                                           \
        if (!comesTrue([&] { return (actual) == (expected); }))                                    \
            QCOMPARE(actual, expected);                                                            \
    } while (false)
