#pragma once

#include <QPointer>
#include <QTreeView>

class QMenu;
class QMimeData;

/// A tree of rows that people arrange: a right click leaves the selection as it is, a double click
/// keeps it, and rows can be dragged without being selected.
class OutlineView : public QTreeView {
    Q_OBJECT
public:
    explicit OutlineView(QWidget* parent = nullptr);

    /// The row of the last click, or the one that the menu key meant; invalid below the rows.
    QModelIndex clickedRow() const { return m_clickedRow; }
    bool isSelected(const QModelIndex& row) const;
    /// In the order of the rows.
    QModelIndexList selectedRows() const;

    /// Opens the menu and frames the clicked row until it closes; the menu is deleted then.
    void popUp(QMenu* menu, const QPoint& position);

Q_SIGNALS:
    /// On a row without children; the others open and close.
    void rowDoubleClicked(const QModelIndex& row);
    /// `clickedRow()` tells what the menu is about. The position is one of the screen.
    void menuRequested(const QPoint& position);

protected:
    enum class DragEnd { Dropped, Refused, Cancelled };

    /// Drags the pressed row, with all selected ones when it is one of them.
    void startDrag(Qt::DropActions actions) override;
    /// Refused means: the button was released where nothing takes the rows.
    virtual void dragEnded(const QMimeData&, DragEnd) { }
    /// In a word, what comes of releasing the rows there when nothing takes them; empty for
    /// nothing.
    virtual QString refusalSign(const QPoint&) const { return {}; }

    void keyPressEvent(QKeyEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void drawRow(QPainter* painter, const QStyleOptionViewItem& option,
        const QModelIndex& index) const override;

private:
    bool isOnArrow(const QPoint& position) const;
    QModelIndexList draggedRows() const;
    QPixmap dragPicture(const QModelIndexList& rows) const;
    void deselectBelow(const QModelIndex& closedRow);

    QPersistentModelIndex m_clickedRow;
    /// The row that a drag would begin with.
    QPersistentModelIndex m_pressedRow;
    QPoint m_pressPosition;
    QList<QPersistentModelIndex> m_selectionAtPress;
    bool m_isDoubleClick = false;
    bool m_isUsedByKeys = false;
    QPointer<QMenu> m_menu;
};
