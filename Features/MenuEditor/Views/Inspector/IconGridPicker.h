#pragma once

#include <functional>
#include <optional>
#include <QDialog>
#include <QIcon>

class IconGrid;
class QLabel;
class QPushButton;
class SearchField;

/// The bundle's pictures that users may choose as icons, in the order of the picker.
namespace BuiltinIcons {
const QStringList& all();
}

struct IconPickerCategory {
    /// Not shown.
    QString name;
    QStringList icons;
};

/// A window with named icons in a grid, of which the user picks one.
class IconGridPicker : public QDialog {
    Q_OBJECT
public:
    using ImageProvider = std::function<QIcon(const QString& name)>;
    using Completion = std::function<void(const std::optional<QString>& name)>;

    IconGridPicker(const QString& title, const QList<IconPickerCategory>& categories,
        ImageProvider imageProvider, QWidget* owner);

    static IconGridPicker* symbolPicker(QWidget* owner);
    static IconGridPicker* builtinIconPicker(QWidget* owner);

    /// Blocks only the owner. Calls back once, however the window ends, and goes then; not at all
    /// when the owner goes before.
    void show(Completion completion);

private:
    void search();
    void updateButton();

    const QList<IconPickerCategory> m_categories;
    SearchField* m_searchField;
    IconGrid* m_grid;
    QLabel* m_nothingFound;
    QPushButton* m_acceptButton;
};
