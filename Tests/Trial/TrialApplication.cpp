/*
 * Waits for “menuExecute” messages, which TrialExtension.cpp sends, and carries out the item that
 * each one names. The listener only posts tasks; the main queue looks up the item and runs it.
 */
#include "Core/Actions/MenuActionExecutor.h"
#include "Core/Data/MenuContext.h"
#include "Core/Data/MenuItem.h"
#include "Core/Data/MenuManager.h"
#include "Core/IPC/Wormhole.h"
#include "Core/Logging/LogManager.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Look/Appearance.h"

#include <QApplication>

/// Plays the application: carries out what is chosen in the file manager's menu.
int main(int argc, char** argv)
{
    QApplication application(argc, argv);
    // Closing the last window that an item has opened must not end the wait for further messages.
    QApplication::setQuitOnLastWindowClosed(false);
    Appearance::shared().install();
    LogManager::shared().setup();

    Wormhole::shared().listenForMessage("menuExecute", [](const Value::List& messages) {
        // Each task holds a copy of its message, as it may run when this list is gone.
        for (const auto& message : messages)
            MainQueue::post([message] {
                const auto item
                    = MenuManager::shared().fetch(message["itemId"].integer().value_or(0));
                if (!item) {
                    Log::warning("[TrialApplication] No such item");
                    return;
                }
                const MenuContext context(message["currentDirectory"].text(),
                    message["files"].textList().value_or(QStringList()));
                MenuActionExecutor::shared().executeMenuItem(*item, context);
            });
    });
    return application.exec();
}
