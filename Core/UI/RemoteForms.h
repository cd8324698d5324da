#pragma once

#include "Platform/Base/Values/Value.h"

#include <functional>
#include <memory>
#include <optional>
#include <QHash>

class FormDialogController;

/// What happened on a form; without a type the form has ended and nothing is left to tell.
struct FormEvent {
    /// "onLoad", "onSubmit" or "onCancel".
    std::optional<QString> type = {};
    /// The values of the fields, with "onSubmit".
    std::optional<Value::Dictionary> data = {};
};

/// The forms that code on other threads shows, mostly that of plugins. From any thread.
class RemoteForms {
public:
    static RemoteForms& shared();

    /// Answers the id of the new form. `removeAll` takes it away by its owner, such as a plugin.
    /// An owner also says when a submitted form ends: with `endSubmitted`.
    QString show(const QString& title, const Value::List& fields, double width, double maxHeight,
        const QString& owner = {});
    /// What the fields of an open form have no use for: the field's type and the keys.
    QList<std::pair<QString, QMap<QString, bool>>> unreadProperties(const QString& formId) const;
    /// Waits for the form's next event. One thread at a time; never the main thread.
    FormEvent waitForEvent(const QString& formId);
    /// An open form without that field calls `isMissing`, on the main thread.
    void updateField(
        const QString& formId, const QString& fieldId, const Value& properties,
        const std::function<void()>& isMissing = [] {});
    /// The same as a press on Cancel.
    void close(const QString& formId);
    /// Lets `updateField` also replace what the user has entered, until `reopen`.
    void takeCorrections(const QString& formId);
    /// Shows a submitted form again, with all that was entered, when that couldn't be used.
    void reopen(const QString& formId);
    /// Leaves one that has been opened again.
    void endSubmitted(const QString& formId);
    /// Leaves one open in which the user has entered something.
    void closeUnlessFilledIn(const QString& formId);
    /// Takes all forms of an owner away that has gone: nothing that happened on them counts.
    void removeAll(const QString& owner);
    /// Leaves those open in which the user has entered something.
    void removeUntouched(const QString& owner);
    /// For those left: what they were waiting for has ended with its plugin. `onLoad` may begin it
    /// anew, but nobody has to wait for that.
    void loadAnew(const QString& owner);
    /// What still loads has failed. False when nobody waits for it any more, since the form has
    /// ended.
    bool endLoading(const QString& formId);
    bool isAnyOpen(const QString& owner) const;
    /// Has the user typed something into a form that this would take away? On the main thread.
    bool isAnyFilledIn(const QString& owner) const;

private:
    RemoteForms() = default;

    void open(const QString& formId, FormDialogController& form,
        std::function<void(FormDialogController& form)> onLoad);
    void enqueueEvent(const QString& formId, const FormEvent& event);
    void endForm(const QString& formId);

    // Used on the main thread only.
    QHash<QString, std::shared_ptr<FormDialogController>> m_forms;
    QHash<QString, QString> m_owners;
    /// Events that nobody has waited for yet, the oldest first.
    QHash<QString, QList<FormEvent>> m_eventQueues;
    QHash<QString, std::function<void(const FormEvent& event)>> m_eventWaiters;
};
