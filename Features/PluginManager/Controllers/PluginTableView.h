#pragma once

#include <array>
#include <QTreeView>

/// The plugin list as a table.
class PluginTableView : public QTreeView {
    Q_OBJECT
public:
    PluginTableView();
    ~PluginTableView() override;

Q_SIGNALS:
    /// The row is selected by then. The position is one of the screen.
    void menuRequested(const QPoint& position);

protected:
    void resizeEvent(QResizeEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;

private:
    void setupHeader();
    void restoreWidths();
    void noteWidth(int column, int width);
    /// They get what the other columns leave.
    void makeRoomForNames();

    /// Of the other columns, by the user. They come back when the table has room again.
    std::array<int, 3> m_chosen;
    bool m_isNewChoice = false;
    bool m_isMakingRoom = false;
};
