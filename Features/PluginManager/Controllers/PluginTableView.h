#pragma once

#include <QTreeView>

/// The plugin list as a table. Packages can be dropped on it.
class PluginTableView : public QTreeView {
    Q_OBJECT
public:
    PluginTableView();

Q_SIGNALS:
    /// The row is selected by then. The position is one of the screen.
    void menuRequested(const QPoint& position);
    void packageDropped(const QString& path);

protected:
    void resizeEvent(QResizeEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dropEvent(QDropEvent* event) override;

private:
    void setupHeader();
    void limit(int column);
    /// They get what the other columns leave.
    void makeRoomForNames();
};
