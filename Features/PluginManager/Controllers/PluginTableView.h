#pragma once

#include <QTreeView>

/// The plugin list as a table.
class PluginTableView : public QTreeView {
    Q_OBJECT
public:
    PluginTableView();

Q_SIGNALS:
    /// The row is selected by then. The position is one of the screen.
    void menuRequested(const QPoint& position);

protected:
    void resizeEvent(QResizeEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;

private:
    void setupHeader();
    void limit(int column);
    /// They get what the other columns leave.
    void makeRoomForNames();
};
