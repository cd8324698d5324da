/*
 * Lets threads wait for one dialog per plugin and permission. The first to ask creates an
 * `OpenQuestion` and posts `ask()` to the queue; later ones find it in the map and wait for the
 * same answer. The mutex of `OpenQuestions` guards the map and the `waiting` counts, and an entry
 * in the map has at least one waiting thread whenever the mutex is free.
 */
#include "Core/Plugins/PluginConsentQuestion.h"

#include "Core/Plugins/Plugin.h"
#include "Core/Plugins/PluginConsentManager.h"
#include "Core/Plugins/PluginPermissionRegistry.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"

#include <map>

using namespace std::chrono_literals;

namespace {

struct OpenQuestion {
    Answer<bool> answer {};
    std::shared_ptr<AwaitedDialogs> dialogs = std::make_shared<AwaitedDialogs>();
    // Changed and read only under the mutex of `OpenQuestions`.
    int waiting = 0;
};

struct OpenQuestions {
    std::mutex mutex;
    /// By plugin and permission.
    std::map<std::pair<QString, QString>, std::shared_ptr<OpenQuestion>> questions;
};

OpenQuestions& open()
{
    // Never destroyed: plugins may still ask while the process exits.
    static auto* questions = new OpenQuestions;
    return *questions;
}

Alert questionFor(const Plugin& plugin, const QString& permission)
{
    // A permission that the registry doesn't know is shown by its raw name.
    const auto definition = PluginPermissionRegistry::permissionNamed(permission);
    return {
        .message = localized("请求权限"),
        .detail = localized("「%@」想要使用「%@」能力。\n\n您可以稍后在插件管理器中更改此设置。",
            plugin.localizedName(), definition ? definition->localizedName() : permission),
        .buttons = { localized("允许"), localized("拒绝") },
        .dismissingButton = 1,
    };
}

void ask(const Plugin& plugin, const QString& permission, const OpenQuestion& question)
{
    // The mutex isn't held while the dialog is open, so that others can still join, give up or
    // bring it to the front.
    AwaitedDialogs::setCurrent(question.dialogs);
    const bool isAllowed = questionFor(plugin, permission).ask() == 0;
    AwaitedDialogs::setCurrent(nullptr);
    std::scoped_lock lock(open().mutex);
    // The last waiting thread has left and dismissed the dialog. Its result is no decision of the
    // user and must not be stored as a refusal.
    if (question.waiting == 0)
        return;
    // Stored before the entry goes: whoever no longer finds the question finds its answer.
    PluginConsentManager::shared().setConsent(plugin.id, permission, isAllowed);
    open().questions.erase({ plugin.id, permission });
    question.answer.give(isAllowed);
}

}

std::optional<bool> askForPluginConsent(
    const Plugin& plugin, const QString& permission, const std::function<bool()>& isGone)
{
    std::shared_ptr<OpenQuestion> question;
    {
        std::scoped_lock lock(open().mutex);
        auto& same = open().questions[{ plugin.id, permission }];
        if (!same) {
            same = std::make_shared<OpenQuestion>();
            // Copies everything, since the threads that ask may have returned before this runs.
            GlobalQueue::post([=, question = same] { ask(plugin, permission, *question); });
        }
        question = same;
        ++question->waiting;
    }
    // Waits in short steps, so a change in `isGone` is noticed after about 200 ms.
    std::optional<bool> answer;
    while (!answer && !isGone()) {
        answer = question->answer.wait(200ms);
        // Allowed in the plugin manager meanwhile.
        if (!answer && PluginConsentManager::shared().consent(plugin.id, permission) == true)
            answer = true;
    }

    std::scoped_lock lock(open().mutex);
    const auto entry = open().questions.find({ plugin.id, permission });
    // `ask()` may have removed the entry already, and somebody may have opened a new question
    // under the same key, which must stay.
    const bool isOpen = entry != open().questions.end() && entry->second == question;
    if (--question->waiting == 0 && isOpen) {
        open().questions.erase(entry);
        question->dialogs->dismiss();
    }
    return answer;
}

bool bringPluginConsentToFront(const QString& pluginId)
{
    std::scoped_lock lock(open().mutex);
    bool isOpen = false;
    // The call stands on the right of `|=`, so each open question of the plugin is raised, not
    // just the first.
    for (const auto& [key, question] : open().questions)
        isOpen |= key.first == pluginId && question->dialogs->bringToFront();
    return isOpen;
}
