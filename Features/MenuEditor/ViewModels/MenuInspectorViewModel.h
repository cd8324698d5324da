#pragma once

#include "Features/MenuEditor/ViewModels/InspectorViewModel.h"

class QWidget;

/// The form of an item of the file manager's menu, with the templates that new files are made from.
class MenuInspectorViewModel : public InspectorViewModel,
                               public std::enable_shared_from_this<MenuInspectorViewModel> {
public:
    MenuInspectorViewModel(const MenuItem& item, std::weak_ptr<MenuDataSource> dataSource);

    bool isNewFile() const { return actionType() == ActionType::newFile; }
    bool showsRulesTab() const { return !isSubmenu() && !isSeparator(); }
    bool needsTargetPath() const override;

    // These save at once.
    void setDisplayTiming(bool showOnFiles, bool showOnFolders);
    /// Without an icon path the icon stays. The path is relative, as IconLoader's import answers
    /// it.
    void applyOpenWithApp(const std::optional<QString>& openType,
        const std::optional<QString>& actionTarget, const std::optional<QString>& iconPath);
    void addFilePattern(const QString& pattern);
    void removeFilePattern(int index);
    void addFolderPattern(const QString& pattern);
    void removeFolderPattern(int index);

    QStringList filePatterns() const;
    QStringList folderPatterns() const;
    void setFilePatterns(const std::optional<QStringList>& patterns);
    void setFolderPatterns(const std::optional<QStringList>& patterns);

    /// Paths of the new-file templates; empty for items that create no files.
    RxState<QStringList> availableTemplates;
    /// People also put some into the folder by themselves.
    void lookForNewTemplates();
    /// With its extension, unless the item has one of its own. Saves at once.
    void useTemplate(const QString& path);
    /// Questions and messages belong to the owner, which is the form's view. The item takes what is
    /// imported, also when the user goes on to another one meanwhile.
    void importTemplate(QWidget* owner);
    /// That of the user's own templates. The item's is selected when it is one of them.
    void showTemplatesFolder() const;
    void deleteTemplate(int index, QWidget* owner);

protected:
    const ActionTypeNames& actionTypeNames() const override;

private:
    // Nothing for a list that stays as it is.
    void saveFilePatterns(const std::optional<QStringList>& changed);
    void saveFolderPatterns(const std::optional<QStringList>& changed);
    void loadTemplateList();
    void importFile(const QString& file, QWidget* window);
    void useTemplate(const QString& path, const QString& name);
};
