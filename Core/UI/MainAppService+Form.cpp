/*
 * Shows plugin forms without blocking and hands their events out one at a time. The open forms,
 * the queued events and the waiters are kept in three maps under the form's id, and the work on
 * them is brought to the main queue. A caller opens a form, then calls waitForFormEvent() again
 * and again until it gets an event without a type, which says that the form has ended.
 */
#include "Core/UI/MainAppService.h"

#include "Core/UI/FormDialogController.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Values/UniqueId.h"

#include <cmath>

namespace {

// NaN, infinity, zero and negative sizes all give the standard one.
double sizeOr(double size, double standard)
{
    return std::isfinite(size) && size > 0 ? size : standard;
}

// Entries whose key is not text are dropped from what the plugin receives.
Value::Dictionary withTextKeysOnly(const Value::Dictionary& values)
{
    Value::Dictionary kept;
    for (auto entry = values.begin(); entry != values.end(); ++entry) {
        if (entry.key().text())
            kept.insert(entry.key(), entry.value());
    }
    return kept;
}

// Names the keys alone, so that the log does not show what the user entered.
QString keysOf(const Value::Dictionary& values)
{
    QStringList keys;
    for (const auto& key : values.keys())
        keys.append(key.text().value_or(QString()));
    return keys.join(QStringLiteral(", "));
}

}

QString MainAppService::showFormNonBlocking(
    const QString& title, const Value::List& fields, double width, double maxHeight)
{
    Log::info("[MainAppService] showFormNonBlocking: title=", title, ", fields=", fields.size());
    const auto formId = uniqueId();
    // Synchronous, so the form is registered before its id is returned and a wait that follows at
    // once finds it. The captured references also stay valid for that reason.
    MainQueue::sync([&] {
        const auto form = std::make_shared<FormDialogController>(
            title, fields, sizeOr(width, 400), sizeOr(maxHeight, 600));
        // Form and queue are entered before the window is shown, so that events raised while
        // showing already have their place.
        m_remoteForms.insert(formId, form);
        m_formEventQueues.insert(formId, {});
        // Posted, so that the form ends after all that its window still does.
        const auto end = [this, formId] { MainQueue::post([this, formId] { endForm(formId); }); };
        form->showNonBlocking(
            [this, formId](FormDialogController&) { enqueueFormEvent(formId, { "onLoad" }); },
            [this, formId, end](const Value::Dictionary& values) {
                Log::info("[MainAppService] onSubmit fired, values keys: ", keysOf(values));
                // Must come before end(): endForm() keeps the queue only if this event is already
                // in it.
                enqueueFormEvent(formId, { "onSubmit", withTextKeysOnly(values) });
                end();
            },
            [this, formId, end] {
                enqueueFormEvent(formId, { "onCancel" });
                end();
            });
    });
    return formId;
}

void MainAppService::enqueueFormEvent(const QString& formId, const FormEvent& event)
{
    // take() also removes the waiter, so one wait receives one event. Only without a waiter does
    // the event go into the queue.
    if (const auto waiter = m_formEventWaiters.take(formId)) {
        Log::info("[MainAppService] Delivering event '", *event.type,
            "' directly to waiter for form: ", formId);
        waiter(event);
        return;
    }
    auto& queue = m_formEventQueues[formId];
    Log::info("[MainAppService] Queuing event '", *event.type, "' for form: ", formId,
        ", queue size: ", queue.size());
    queue.append(event);
}

FormEvent MainAppService::waitForFormEvent(const QString& formId)
{
    const Answer<FormEvent> answer;
    MainQueue::post([this, formId, answer] {
        if (const auto queue = m_formEventQueues.find(formId);
            queue != m_formEventQueues.end() && !queue->isEmpty()) {
            // Oldest first, so onLoad comes before a later onSubmit.
            const auto event = queue->takeFirst();
            Log::info("[MainAppService] waitForFormEvent: returning queued event '", *event.type,
                "' for form: ", formId);
            answer.give(event);
        } else if (m_remoteForms.contains(formId)) {
            Log::info("[MainAppService] waitForFormEvent: registering waiter for form: ", formId);
            m_formEventWaiters.insert(
                formId, [answer](const FormEvent& event) { answer.give(event); });
        } else {
            // The form is gone and its events are used up, so the queue can go too. The empty
            // event tells the caller to stop asking.
            m_formEventQueues.remove(formId);
            Log::info(
                "[MainAppService] waitForFormEvent: form ", formId, " already closed, no events");
            answer.give({});
        }
    });
    return answer.wait();
}

// Say nobody waits while onLoad and onSubmit are queued: the queue survives this call, two waits
// fetch them, and a third gets the empty event and removes the queue. A caller already waiting is
// released here with that empty event instead.
void MainAppService::endForm(const QString& formId)
{
    m_remoteForms.remove(formId);
    if (const auto waiter = m_formEventWaiters.take(formId))
        waiter({});
    // What is left waits to be taken: it may be the user's input.
    if (m_formEventQueues.value(formId).isEmpty())
        m_formEventQueues.remove(formId);
}

void MainAppService::updateRemoteFormField(
    const QString& formId, const QString& fieldId, const Value& properties)
{
    MainQueue::post([this, formId, fieldId, properties] {
        // Null once the form has ended; a late update is then dropped silently.
        const auto form = m_remoteForms.value(formId);
        if (!form)
            return;
        if (const auto placeholder = properties["placeholder"].text())
            form->setFieldPlaceholder(fieldId, *placeholder);
        // New options take the value along in the same call. Without options, the field gets all
        // the properties, the placeholder among them.
        if (const auto options = properties["options"].textList())
            form->setFieldOptions(fieldId, *options, properties["value"].text());
        else
            form->updateField(fieldId, properties);
    });
}

void MainAppService::closeRemoteForm(const QString& formId)
{
    // Only asks the form to close; its entry in the map is removed by endForm().
    MainQueue::post([this, formId] {
        if (const auto form = m_remoteForms.value(formId))
            form->close();
    });
}
