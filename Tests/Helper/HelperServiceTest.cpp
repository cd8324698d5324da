#include "Platform/Base/FileManager.h"
#include "Platform/Base/Json.h"
#include "Tests/Helper/HelperFixture.h"

#include <csignal>
#include <QTest>

namespace {

constexpr uint user = 4242;
constexpr uint otherUser = 4343;

QString call(const Value& selector, const Value::List& arguments)
{
    return Json::text(Value(Value::List { selector } + arguments));
}

QString existenceCall(const QString& path) { return call("fileExistsAtPath:reply:", { path }); }

QString shellCall(const QString& command)
{
    return call("launchAtPath:workingDirectory:arguments:environment:echoOutput:reply:",
        { "/bin/sh", nullptr, Value::list({ "-c", command }), nullptr, true });
}

}

/// The application and its helper, as on a machine of their own.
class HelperServiceTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        const auto obstacle = HelperFixture::obstacle();
        if (!obstacle.isEmpty())
            QSKIP(qPrintable(obstacle));
    }

    void installsOnceForSeveralCalls()
    {
        HelperFixture machine;
        const auto client = machine.start(
            user, { existenceCall("/"), existenceCall("/missing"), existenceCall("/etc") });
        const auto answers = HelperFixture::answers(*client);
        QCOMPARE(answers.size(), 3);
        QCOMPARE(answers[0]["reply"], Value::list({ true }));
        QCOMPARE(answers[1]["reply"], Value::list({ false }));
        QCOMPARE(machine.questions(), 1);
    }
};

QTEST_GUILESS_MAIN(HelperServiceTest)
#include "HelperServiceTest.moc"
