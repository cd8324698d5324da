#pragma once

#include "Platform/Base/Values/Value.h"

#include <functional>
#include <memory>
#include <QDialog>
#include <QHash>
#include <QPointer>

class FormField;
class QPushButton;
class QVBoxLayout;

/// A form in a window of its own: one row for each field, OK and Cancel.
///
/// Make it with `std::make_shared` on the main thread and keep it while its window is open.
class FormDialogController : public std::enable_shared_from_this<FormDialogController> {
public:
    using OnLoad = std::function<void(FormDialogController& form)>;
    using OnSubmit = std::function<void(const Value::Dictionary& values)>;
    using OnCancel = std::function<void()>;

    /// Each field is a dictionary with "type", "id", "label" and what its type reads.
    FormDialogController(const QString& title, const Value::List& fields, double width = 500,
        double maxHeight = 500);
    ~FormDialogController();
    FormDialogController(const FormDialogController&) = delete;
    FormDialogController& operator=(const FormDialogController&) = delete;

    /// Waits for the user; answers nothing when the form was cancelled.
    std::optional<Value::Dictionary> runModal();
    /// Blocks the parent, not the caller. Callbacks run on the main thread: `onLoad` when the form
    /// is on screen, then one of the others.
    void beginSheet(
        QWidget& parent, OnLoad onLoad = {}, OnSubmit onSubmit = {}, OnCancel onCancel = {});
    void showNonBlocking(OnLoad onLoad = {}, OnSubmit onSubmit = {}, OnCancel onCancel = {});
    /// Cancels an open form.
    void close();
    /// The plugin works on what was entered. Until the form is back it may correct that. On the
    /// main thread.
    void takeCorrections() { m_takesCorrections = true; }

    /// Is this the window of an open form in which the user has entered something?
    static bool isFilledIn(const QWidget* window);
    static bool isAnyFilledIn();

    // Changes of an open form, from any thread.

    /// Applies "loading", "options", "value", "text" and "enabled", in this order.
    void updateField(const QString& fieldId, const Value& properties);
    bool hasField(const QString& fieldId) const { return m_controlMap.contains(fieldId); }
    void setFieldLoading(const QString& fieldId, bool loading);
    /// Also ends the loading state.
    void setFieldOptions(const QString& fieldId, const QStringList& options,
        const std::optional<QString>& defaultValue = {});
    void setFieldValue(const QString& fieldId, const Value& value);
    void setFieldEnabled(const QString& fieldId, bool enabled);
    /// Lets the user go on without what is still loading. False when nothing is. What comes later
    /// replaces nothing that they have entered. On the main thread.
    bool endLoading();
    void setFieldPlaceholder(const QString& fieldId, const QString& placeholder);

    /// What the fields hold now, by their ids.
    Value::Dictionary collectValues() const;

    /// What the fields were told and have no use for: the field's type and the keys.
    QList<std::pair<QString, QMap<QString, bool>>> unreadProperties() const
    {
        return m_unreadProperties;
    }

    QDialog& panel() const { return *m_panel; }

private:
    QVBoxLayout* buildFormControls(const Value::List& fields, int controlWidth);
    void setupLayout(QVBoxLayout* form, int width, double maxHeight);
    void show(QWidget* parent, OnLoad onLoad, OnSubmit onSubmit, OnCancel onCancel);
    void panelDidFinish(int result);

    using Change = std::function<void(FormDialogController& form)>;
    /// Runs at once on the main thread, unless a list of the form is open. From another it is
    /// posted, and dropped when the form has gone by then.
    void onMainThread(Change change);
    void applyChanges();
    /// Has the user entered something there that stays?
    bool holdsEntry(const FormField& field) const;
    bool isLoading() const;
    void updateSubmitButtonState();

    QPointer<QDialog> m_panel;
    QPushButton* m_submitButton = nullptr;
    bool m_takesCorrections = false;
    QList<Change> m_changes;
    /// In the order of the form; the window owns them.
    QList<FormField*> m_controls;
    /// The last field with each id.
    QHash<QString, FormField*> m_controlMap;
    QList<std::pair<QString, QMap<QString, bool>>> m_unreadProperties;

    std::optional<Value::Dictionary> m_result;
    OnSubmit m_onSubmitCallback;
    OnCancel m_onCancelCallback;
};
