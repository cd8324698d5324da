#include "Core/IPC/HelperInstaller.h"
#include "Core/IPC/HelperVersion.h"
#include "Features/Preferences/Controllers/PreferencesDiagnosticsViewController.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Processes/Administrator.h"
#include "Platform/Base/Queues/Outcome.h"
#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "TevoltaHelper/Protocol/HelperService.h"

#include <QFileInfo>
#include <QLabel>
#include <QTemporaryDir>
#include <QTest>
#include <unistd.h>

using Answer = Administrator::Answer;
using InstallError = HelperInstaller::InstallError;

Q_DECLARE_METATYPE(Answer)

static QByteArray bundledBuild() { return HelperVersion::bundledBuild().value().toUtf8(); }

/// When the helper is installed, and how the user hears of a failure.
class HelperInstallerTest : public QObject {
    Q_OBJECT

    /// Answers at once, and puts a helper of this build in place when it "ran".
    class PreparedAdministrator : public Administrator {
    public:
        PreparedAdministrator(Answer answer, QByteArray build)
            : m_answer(std::move(answer))
            , m_build(std::move(build))
        {
        }
        Answer run(const QString&, const QStringList&) override
        {
            if (m_answer.kind == Answer::Ran && !m_build.isEmpty())
                installBuild(m_build);
            return m_answer;
        }

    private:
        Answer m_answer;
        QByteArray m_build;
    };

    /// The bundle's helper with its build number changed, as if it were installed.
    static void installBuild(const QByteArray& build, bool withLaunchdList = true)
    {
        auto program = Files::contents(Bundle::main().helperPrograms() + '/' + HelperService::name);
        const QByteArray key("<key>CFBundleVersion</key>\n\t<string>");
        program.replace(program.indexOf(key) + key.size(), 2, build);
        Files::makeFolder(QFileInfo(HelperService::installedPath()).path());
        Files::replaceContents(HelperService::installedPath(), program);
        if (withLaunchdList) {
            Files::makeFolder(QFileInfo(HelperService::launchdListPath()).path());
            Files::replaceContents(HelperService::launchdListPath(), "");
        }
    }

    std::unique_ptr<QTemporaryDir> m_root;

private Q_SLOTS:
    void init()
    {
        m_root = std::make_unique<QTemporaryDir>();
        qputenv("TEVOLTA_SYSTEM_ROOT", m_root->path().toUtf8());
    }

    void needsUpdate_data()
    {
        QTest::addColumn<QByteArray>("build");
        QTest::addColumn<bool>("hasList");
        QTest::addColumn<bool>("isNeeded");
        QTest::newRow("same") << bundledBuild() << true << false;
        QTest::newRow("lower as a number, higher as a text") << QByteArray("9 ") << true << true;
        QTest::newRow("higher") << QByteArray("99") << true << false;
        QTest::newRow("half installed") << bundledBuild() << false << true;
        QTest::newRow("not filled in by the build") << QByteArray("$(") << true << true;
    }
    void needsUpdate()
    {
        QFETCH(QByteArray, build);
        QFETCH(bool, hasList);
        QFETCH(bool, isNeeded);
        QVERIFY(HelperVersion::needsUpdate());
        installBuild(build, hasList);
        QCOMPARE(HelperVersion::needsUpdate(), isNeeded);
        QCOMPARE(HelperVersion::installedVersion(), std::optional<QString>("2.1.2"));
    }

    void outcomes_data()
    {
        QTest::addColumn<Answer>("answer");
        QTest::addColumn<QByteArray>("installed");
        QTest::addColumn<QString>("error");
        QTest::addColumn<QString>("alert");
        const QByteArray nothing;
        const auto failed = [](const char* message) {
            return QStringLiteral("Root 权限助手安装失败：") + QString::fromUtf8(message);
        };
        QTest::newRow("granted") << Answer { Answer::Ran } << bundledBuild() << ""
                                 << "";
        QTest::newRow("dismissed")
            << Answer { Answer::Dismissed } << nothing << "没有获得管理员授权，操作已取消"
            << "";
        QTest::newRow("refused") << Answer { Answer::Refused } << nothing
                                 << failed("管理员授权失败。") << "管理员授权失败。";
        QTest::newRow("failed") << Answer { Answer::Ran, 1, "disk full" } << nothing
                                << failed("disk full") << "disk full";
        QTest::newRow("nothing there afterwards")
            << Answer { Answer::Ran } << nothing << failed("安装后找不到 Root 权限助手。")
            << "安装后找不到 Root 权限助手。";
    }
    void outcomes()
    {
        QFETCH(Answer, answer);
        QFETCH(QByteArray, installed);
        QFETCH(QString, error);
        QFETCH(QString, alert);
        PreparedAdministrator administrator(answer, installed);
        const Substitute<Administrator> substitute(administrator);
        ScriptedAlerts alerts;
        if (!alert.isEmpty())
            alerts.answerNext("好");
        LogRecorder log;

        const auto outcome = Outcome<void>::of(HelperInstaller::ensureInstalled);
        QCOMPARE(outcome ? QString() : outcome.errorText(), error);
        QCoreApplication::processEvents();
        QCOMPARE(alerts.asked().size(), alert.isEmpty() ? 0 : 1);
        if (!alert.isEmpty())
            QCOMPARE(alerts.asked().first().detail, alert);
        const auto build = QString::fromUtf8(bundledBuild());
        QVERIFY(log.contains("(installed build none, bundled " + build + "), installing"));
        QCOMPARE(
            log.contains("[HelperInstaller] Helper installed, build " + build), error.isEmpty());
    }

    /// Its files alone prove nothing: it may have ended, or refuse this account.
    void worksOnlyWhenItAnswers()
    {
        installBuild(bundledBuild());
        PreferencesDiagnosticsViewController pane;
        const auto shows = [&](const QString& text) {
            const auto labels = pane.view()->findChildren<QLabel*>();
            return std::ranges::any_of(
                labels, [&](const QLabel* label) { return label->text() == text; });
        };
        pane.view()->show();
        QVERIFY(shows("正在检查…"));
        QTRY_VERIFY_WITH_TIMEOUT(shows("无法使用，请重新安装"), patience);
    }

    void runsNothingThatOrdinaryUsersCanChange()
    {
        // The folder above counts as well as the program itself.
        const auto program = m_root->filePath("program");
        Files::replaceContents(program, "#!/bin/sh\nexit 7\n", 0755);
        if (::geteuid() == 0)
            QCOMPARE(Administrator::real().run(program).exitCode, 7);
        Files::setPermissions(m_root->path(), 0777);
        QCOMPARE(Administrator::real().run(program).kind, Answer::UnsafeProgram);
    }
};

QTEST_MAIN(HelperInstallerTest)
#include "HelperInstallerTest.moc"
