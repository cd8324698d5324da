#include "App/SecondStart.h"

#include "Core/Data/Notifications.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Processes/InstanceLock.h"
#include "Platform/Base/Processes/Successor.h"
#include "Platform/Base/Session/DistributedNotificationCenter.h"
#include "Platform/Base/Session/RunningApplications.h"
#include "Platform/Desktop/Dialogs/UserNotificationCenter.h"

#include <QEventLoop>
#include <QTimer>

using namespace std::chrono_literals;

namespace {

void tellWithoutWindow(const QString& text)
{
    QEventLoop loop;
    QTimer::singleShot(2s, &loop, &QEventLoop::quit);
    UserNotificationCenter::shared().post({ .title = Bundle::main().name(), .body = text },
        [&loop](const Outcome<void>&) { loop.quit(); });
    loop.exec();
}

enum class Reaction { None, WindowShown, End };

Reaction call(const QString& lockFile, std::chrono::seconds patience)
{
    QEventLoop loop;
    const auto end = [&loop](Reaction reaction) { loop.exit(int(reaction)); };
    DisposeBag observation;
    auto& center = DistributedNotificationCenter::shared();
    center
        .observe(Notifications::instanceActivated,
            [end](const Notification&) { end(Reaction::WindowShown); })
        .disposedBy(observation);
    // A busy one hears several calls at once, and shows its window only for the first.
    const Value caller(QCoreApplication::applicationPid());
    // One that is still starting doesn't hear the first calls, and one that is ending none.
    QTimer calls;
    calls.callOnTimeout([&] {
        if (InstanceLock::take(lockFile))
            end(Reaction::End);
        else
            center.post(Notifications::activateInstance, caller);
    });
    calls.start(500ms);
    center.post(Notifications::activateInstance, caller);
    QTimer::singleShot(patience, &loop, [end] { end(Reaction::None); });
    return Reaction(loop.exec());
}

}

void activateRunningInstance(const QString& lockFile)
{
    const auto& applications = RunningApplications::shared();
    const auto application = Bundle::main().identifier();
    const auto runsElsewhere
        = localized("Tevolta Pro 正在您的另一个会话中运行。要在这里使用，请先在那里退出它。");
    if (applications.isInOtherSession(application))
        return tellWithoutWindow(runsElsewhere);
    auto reaction = call(lockFile, 10s);
    if (reaction == Reaction::None) {
        // Apart from this process. A home folder on a server is that of other computers, too.
        const bool runsHere = applications.processes(application).size() > 1;
        tellWithoutWindow(runsHere
                ? localized("Tevolta Pro 正在运行，但没有响应。请稍等，或在任务管理器中结束它，"
                            "然后重新打开。")
                : runsElsewhere);
        // One that is ending beside a disk that doesn't answer takes twice as long.
        reaction = call(lockFile, 15s);
    }
    if (reaction == Reaction::End)
        startAfterThisProcess(Bundle::main().program());
}
