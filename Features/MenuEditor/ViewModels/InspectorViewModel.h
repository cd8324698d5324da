#pragma once

#include "Features/MenuEditor/ViewModels/MenuDataSource.h"
#include "Platform/Base/Queues/Rx.h"

/// The form of one menu item: a working copy that is stored through the item's tree.
class InspectorViewModel {
public:
    InspectorViewModel(const MenuItem& item, std::weak_ptr<MenuDataSource> dataSource);
    virtual ~InspectorViewModel() = default;
    InspectorViewModel(const InspectorViewModel&) = delete;
    InspectorViewModel& operator=(const InspectorViewModel&) = delete;

    /// What the form shows, saved or not.
    RxState<MenuItem> formData;
    /// Each item after it has been stored.
    const Subject<MenuItem> menuItemChanged;
    /// The form sends the id of the plugin that the user wants to manage.
    const Subject<QString> showPluginInManagerRequested;

    QString actionType() const { return formData.value().actionType; }
    bool isSubmenu() const { return formData.value().isSubmenu(); }
    bool isSeparator() const { return formData.value().isSeparator(); }
    bool isScript() const { return actionType() == ActionType::script; }
    bool isPlugin() const { return actionType() == ActionType::plugin; }
    bool showsExecutionTab() const { return !isSubmenu() && !isSeparator(); }
    /// The action works with a folder.
    virtual bool needsTargetPath() const = 0;
    /// In the user's language; a type without a name of its own as it is stored.
    QString actionTypeDisplayName() const;

    /// Of the item's plugin; nothing when there is none.
    const std::optional<QString>& pluginName() const { return m_pluginName; }
    bool isPluginDisabled() const { return m_pluginDisabledReason.has_value(); }
    const std::optional<QString>& pluginDisabledReason() const { return m_pluginDisabledReason; }
    /// Does all of that still hold?
    bool isPluginUnchanged() const;

    /// `update(&MenuItem::title, text)` changes the form alone.
    template <class T, class Record>
    requires std::derived_from<MenuItem, Record>
    void update(T Record::*field, const std::type_identity_t<T>& value)
    {
        // Else a text that is deleted before the first pause would be lost to undo.
        const auto present = formData.value().*field;
        if (present != m_lastSavedItem.*field && textLength(present) > textLength(value) + 1)
            saveTyping();
        formData.change([&](MenuItem& item) { item.*field = value; });
    }
    template <class T, class Record>
    requires std::derived_from<MenuItem, Record>
    void updateAndSave(T Record::*field, const std::type_identity_t<T>& value)
    {
        update(field, value);
        saveFormData();
    }
    /// As `update()`, for one that the user has chosen.
    void typeTitle(const QString& title);
    /// Has the user typed it since the program was started? It may be like that of the item's
    /// folder, template or application, but no longer changes with these.
    static bool isTitleTyped(const MenuItem& item);
    /// From now on the title can be taken back, until the renaming ends.
    void beginRenaming();
    void endRenaming() { m_renaming.reset(); }
    /// Brings back the one of before and leaves no step of undo, also after pauses in the typing.
    /// False when nobody is renaming the item.
    bool takeBackTitle();
    /// Stores it. An item that nobody has given a name is called after its folder.
    void chooseTargetFolder(const QString& folder);
    /// Stores what has been changed since the last time. A failed change is tried again next time.
    void saveFormData();
    /// Stores a text in the middle of typing. After a failure that waits for `saveFormData()`.
    void saveTyping();
    /// A picture was imported. Its file may have been missing, so all that show it are drawn anew.
    void announcePicture(const QString& iconPath) const;
    /// The stored item with the unsaved changes on it; nothing when it has gone.
    std::optional<MenuItem> currentMenuItem() const;
    /// Takes over what another form of this item couldn't store.
    void adoptUnsavedChanges(const InspectorViewModel& other);
    bool hasUnsavedChanges() const { return formData.value() != m_lastSavedItem; }
    /// Nothing is stored from now on, whatever the form still reports.
    void close();
    bool isClosed() const { return m_isClosed; }
    const std::weak_ptr<MenuDataSource>& dataSource() const { return m_dataSource; }

protected:
    /// The names of the action types that this menu knows, as keys for `localized()`.
    using ActionTypeNames = QHash<QString, QString>;
    virtual const ActionTypeNames& actionTypeNames() const = 0;

private:
    static qsizetype textLength(const QString& text) { return text.size(); }
    static qsizetype textLength(const std::optional<QString>& text)
    {
        return text ? text->size() : 0;
    }
    template <class T> static qsizetype textLength(const T&) { return 0; }

    struct Renaming {
        QString titleBefore;
        std::size_t undoCountBefore;
    };

    std::weak_ptr<MenuDataSource> m_dataSource;
    std::optional<Renaming> m_renaming;
    /// As the form was when it was last stored.
    MenuItem m_lastSavedItem;
    bool m_hasFailed = false;
    bool m_isClosed = false;
    std::optional<QString> m_pluginName;
    std::optional<QString> m_pluginDisabledReason;
};
