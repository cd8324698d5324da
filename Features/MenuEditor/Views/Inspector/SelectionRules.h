#pragma once

#include "Features/MenuEditor/ViewModels/MenuInspectorViewModel.h"
#include "Features/MenuEditor/Views/Inspector/InspectorPage.h"

class QListWidget;

/// The rows that tell for which selected files, or for which folders, an item is shown. It belongs
/// to the page.
class SelectionRules : public QObject {
    Q_OBJECT
public:
    enum class Kind { Files, Folders };

    SelectionRules(
        Kind kind, std::shared_ptr<MenuInspectorViewModel> viewModel, InspectorPage& page);

private:
    struct Fields;
    static const Fields& fields(Kind kind);

    Label* addCaptioned(const QString& caption, QWidget* control, const QString& help = {});
    void addPatternRows();
    void addExecutableRow();
    void addCountRow(const QString& caption, int MenuItem::*field);

    QString matchType() const;
    bool usesPatterns() const;
    void updateControls();
    void showPatterns();
    QString patternHint() const;
    void askForPattern(const QString& text = {});
    void addPattern(const QString& text);
    void removeSelectedPattern();

    const Kind m_kind;
    const Fields& m_fields;
    const std::shared_ptr<MenuInspectorViewModel> m_viewModel;
    InspectorPage& m_page;
    /// Of use only while the item is shown for this kind.
    QList<QWidget*> m_controls;
    Label* m_patternCaption = nullptr;
    QListWidget* m_patterns = nullptr;
    QList<QWidget*> m_patternControls;
    QPushButton* m_removeButton = nullptr;
    Label* m_countWarning = nullptr;
};
