#pragma once

#include <functional>
#include <optional>
#include <QListView>

class QStandardItemModel;

/// Icons with their names below them, of which one can be selected. Each section begins a line.
class IconGrid : public QListView {
public:
    using ImageProvider = std::function<QIcon(const QString& name)>;

    explicit IconGrid(ImageProvider imageProvider);

    /// Drops the selection.
    void showSections(const QList<QStringList>& sections);
    std::optional<QString> selectedIcon() const;
    void selectFirst();

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    int columnCount() const;
    void fill();

    QStandardItemModel* m_icons;
    QList<QStringList> m_sections;
    int m_columns = 0;
};
