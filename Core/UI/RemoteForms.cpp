/*
 * Shows forms for code on other threads and turns what happens on them into events that such a
 * thread can wait for. The tables are kept by form id and used on the main thread, so most methods
 * post or sync their work there. Callbacks of a form go through enqueueEvent(), which hands the
 * event to a waiting thread or queues it for the next waitForEvent(). A cancelled form ends by
 * itself, and so does a submitted one without an owner; one with an owner stays in the tables
 * until it is ended or removed. endForm() wakes a waiting thread with an event that has no type.
 */
#include "Core/UI/RemoteForms.h"

#include "Core/UI/FormDialogController.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Values/UniqueId.h"
#include "Platform/Base/Values/WrittenText.h"

#include <cmath>

namespace {

// NaN, infinity, zero and negative sizes all give the standard: sizeOr(-5, 400) is 400.
double sizeOr(double size, double standard)
{
    return std::isfinite(size) && size > 0 ? size : standard;
}

Value::Dictionary withTextKeysOnly(const Value::Dictionary& values)
{
    Value::Dictionary kept;
    for (auto entry = values.begin(); entry != values.end(); ++entry) {
        if (entry.key().text())
            kept.insert(entry.key(), entry.value());
    }
    return kept;
}

// For the log, which gets the names of the fields but not what the user entered. A key without
// text leaves an empty place between the commas.
QString keysOf(const Value::Dictionary& values)
{
    QStringList keys;
    for (const auto& key : values.keys())
        keys.append(key.text().value_or(QString()));
    return keys.join(QStringLiteral(", "));
}

}

RemoteForms& RemoteForms::shared()
{
    // Never destroyed: plugins may still wait for an answer while the process exits.
    static auto* forms = new RemoteForms;
    return *forms;
}

QString RemoteForms::show(const QString& title, const Value::List& fields, double width,
    double maxHeight, const QString& owner)
{
    Log::info("[MainAppService] showFormNonBlocking: title=", title, ", fields=", fields.size());
    const auto formId = uniqueId();
    // Sync rather than post, so the tables know the id before the caller gets it and can wait for
    // events or update fields. It also lets the lambda use the arguments by reference.
    MainQueue::sync([&] {
        const auto form = std::make_shared<FormDialogController>(
            title, fields, sizeOr(width, 400), sizeOr(maxHeight, 600));
        m_forms.insert(formId, form);
        m_owners.insert(formId, owner);
        // Has to come before open(): inserting the empty queue later would wipe out an "onLoad"
        // that was already queued.
        m_eventQueues.insert(formId, {});
        open(formId, *form,
            [this, formId](FormDialogController&) { enqueueEvent(formId, { "onLoad" }); });
    });
    return formId;
}

// Connects the window's callbacks to the event queue, for a new form and again for each reopen().
void RemoteForms::open(const QString& formId, FormDialogController& form,
    std::function<void(FormDialogController& form)> onLoad)
{
    // Posted, so that the form ends after all that its window still does.
    const auto end = [this, formId] { MainQueue::post([this, formId] { endForm(formId); }); };
    form.showNonBlocking(
        std::move(onLoad),
        [this, formId, end](const Value::Dictionary& values) {
            Log::info("[MainAppService] onSubmit fired, values keys: ", keysOf(values));
            // Queued before the end is posted, so a waiting thread gets the input first. Without
            // an owner, endForm() then finds the queue filled and keeps it: one waitForEvent()
            // returns "onSubmit", and the next one an event without a type.
            enqueueEvent(formId, { "onSubmit", withTextKeysOnly(values) });
            // Its owner may not get to store what was entered, and ends it otherwise.
            if (m_owners.value(formId).isEmpty())
                end();
        },
        [this, formId, end] {
            enqueueEvent(formId, { "onCancel" });
            end();
        });
}

void RemoteForms::takeCorrections(const QString& formId)
{
    MainQueue::post([this, formId] {
        if (const auto form = m_forms.value(formId))
            form->takeCorrections();
    });
}

void RemoteForms::reopen(const QString& formId)
{
    MainQueue::post([this, formId] {
        const auto form = m_forms.value(formId);
        if (!form)
            return;
        // Otherwise Xfce's window manager puts it lower by the height of its title bar.
        form->panel().move(form->panel().pos());
        // Without an onLoad callback, so the plugin isn't told to load the fields a second time.
        open(formId, *form, {});
    });
}

void RemoteForms::endSubmitted(const QString& formId)
{
    MainQueue::post([this, formId] {
        // A visible panel was opened again by a reopen() that ran before this task, so its form
        // goes on.
        if (const auto form = m_forms.value(formId); form && !form->panel().isVisible())
            endForm(formId);
    });
}

QList<std::pair<QString, QMap<QString, bool>>> RemoteForms::unreadProperties(
    const QString& formId) const
{
    return MainQueue::sync([&] {
        const auto form = m_forms.value(formId);
        // A form that has ended gives an empty list; decltype only spares repeating the long type.
        return form ? form->unreadProperties() : decltype(form->unreadProperties()) {};
    });
}

void RemoteForms::enqueueEvent(const QString& formId, const FormEvent& event)
{
    // Taken out, so one wait gets one event. A waiter is registered only while the queue is empty,
    // so delivering directly can't overtake an older event.
    if (const auto waiter = m_eventWaiters.take(formId)) {
        Log::info("[MainAppService] Delivering event '", *event.type,
            "' directly to waiter for form: ", formId);
        waiter(event);
        return;
    }
    auto& queue = m_eventQueues[formId];
    Log::info("[MainAppService] Queuing event '", *event.type, "' for form: ", formId,
        ", queue size: ", queue.size());
    queue.append(event);
}

// Blocks the calling thread until the posted task, or a later event, gives the answer. On the main
// thread it would hold up the very task it waits for.
FormEvent RemoteForms::waitForEvent(const QString& formId)
{
    const Answer<FormEvent> answer;
    MainQueue::post([this, formId, answer] {
        // The queue is looked at before the form, because a form may have ended while its last
        // event, such as "onSubmit", is still waiting to be taken.
        if (const auto queue = m_eventQueues.find(formId);
            queue != m_eventQueues.end() && !queue->isEmpty()) {
            const auto event = queue->takeFirst();
            Log::info("[MainAppService] waitForFormEvent: returning queued event '", *event.type,
                "' for form: ", formId);
            answer.give(event);
        } else if (m_forms.contains(formId)) {
            Log::info("[MainAppService] waitForFormEvent: registering waiter for form: ", formId);
            // There is one place per form: a second waiter would replace the first, whose thread
            // would then get no answer.
            m_eventWaiters.insert(formId, [answer](const FormEvent& event) { answer.give(event); });
        } else {
            m_eventQueues.remove(formId);
            Log::info(
                "[MainAppService] waitForFormEvent: form ", formId, " already closed, no events");
            answer.give({});
        }
    });
    return answer.wait();
}

// Runs on the main thread. The form leaves the table before the waiter is called, so a wait that
// begins afterwards finds no form and is answered at once. A repeated call for the same id finds
// nothing left and does no harm.
void RemoteForms::endForm(const QString& formId)
{
    m_forms.remove(formId);
    m_owners.remove(formId);
    if (const auto waiter = m_eventWaiters.take(formId))
        waiter({});
    // What is left waits to be taken: it may be the user's input.
    if (m_eventQueues.value(formId).isEmpty())
        m_eventQueues.remove(formId);
}

void RemoteForms::updateField(const QString& formId, const QString& fieldId,
    const Value& properties, const std::function<void()>& isMissing)
{
    MainQueue::post([this, formId, fieldId, properties, isMissing] {
        const auto form = m_forms.value(formId);
        if (!form)
            return;
        // Only an open form reports a missing field. For one that has ended, nothing is called.
        if (!form->hasField(fieldId))
            return isMissing();
        if (const auto placeholder = writtenText(properties["placeholder"]))
            form->setFieldPlaceholder(fieldId, *placeholder);
        // A copy, since the flag may be added: options alone gain loading = false, while options
        // together with loading = true stay as they are.
        auto wanted = properties;
        // A field that gets its choices has loaded, unless others are still to come.
        if (properties["options"].textList() && !properties.find("loading"))
            wanted.insert("loading", false);
        form->updateField(fieldId, wanted);
    });
}

void RemoteForms::close(const QString& formId)
{
    MainQueue::post([this, formId] {
        // endForm() isn't called here. Closing counts as a cancel, whose callback queues
        // "onCancel" and then posts the end.
        if (const auto form = m_forms.value(formId))
            form->close();
    });
}

void RemoteForms::closeUnlessFilledIn(const QString& formId)
{
    MainQueue::post([this, formId] {
        const auto form = m_forms.value(formId);
        if (form && !FormDialogController::isFilledIn(&form->panel()))
            form->close();
    });
}

void RemoteForms::removeAll(const QString& owner)
{
    MainQueue::post([this, owner] {
        // keys() returns a list of its own, so endForm() can remove entries from m_owners during
        // the loop. An empty owner matches the forms that were shown without one.
        for (const auto& formId : m_owners.keys(owner)) {
            // Dropped first, because endForm() would keep a queue that still has events in it.
            m_eventQueues.remove(formId);
            endForm(formId);
        }
    });
}

void RemoteForms::removeUntouched(const QString& owner)
{
    MainQueue::post([this, owner] {
        for (const auto& formId : m_owners.keys(owner)) {
            // The lookup needs no null check: m_owners and m_forms get their entries together in
            // show() and lose them together in endForm().
            const auto& panel = m_forms.value(formId)->panel();
            // Submitted ones come back when the plugin can't use what was entered.
            if (!panel.isVisible() || FormDialogController::isFilledIn(&panel))
                continue;
            m_eventQueues.remove(formId);
            endForm(formId);
        }
    });
}

void RemoteForms::loadAnew(const QString& owner)
{
    MainQueue::post([this, owner] {
        for (const auto& formId : m_owners.keys(owner)) {
            // Only a form whose endLoading() answers true gets another "onLoad". If nobody is
            // waiting, the event stays in the queue.
            if (m_forms.value(formId)->endLoading())
                enqueueEvent(formId, { .type = "onLoad" });
        }
    });
}

bool RemoteForms::endLoading(const QString& formId)
{
    return MainQueue::sync([&] {
        const auto form = m_forms.value(formId);
        if (form)
            form->endLoading();
        // Tells whether the form still exists, not whether anything was loading.
        return form != nullptr;
    });
}

bool RemoteForms::isAnyOpen(const QString& owner) const
{
    // Also counts forms that were submitted and are hidden, since they keep their owner until
    // endForm().
    return MainQueue::sync([&] { return !m_owners.keys(owner).isEmpty(); });
}

bool RemoteForms::isAnyFilledIn(const QString& owner) const
{
    // Reads the tables directly instead of through MainQueue::sync, hence the need to be on the
    // main thread.
    return std::ranges::any_of(m_owners.keys(owner), [this](const QString& formId) {
        return FormDialogController::isFilledIn(&m_forms.value(formId)->panel());
    });
}
