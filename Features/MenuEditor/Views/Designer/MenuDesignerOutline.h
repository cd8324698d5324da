#pragma once

#include "Common/Views/OutlineView.h"

#include <QElapsedTimer>
#include <QTimer>

class MenuDesignerView;

/// The rows of the designer. While something is dragged over them, it finds the gap or the group
/// under the pointer and marks it.
class MenuDesignerOutline : public OutlineView {
    Q_OBJECT
public:
    explicit MenuDesignerOutline(MenuDesignerView& designer);

    void scrollTo(const QModelIndex& row, ScrollHint hint = EnsureVisible) override;

protected:
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dragLeaveEvent(QDragLeaveEvent* event) override;
    void dropEvent(QDropEvent* event) override;
    void dragEnded(const QMimeData& data, DragEnd end) override;
    QString refusalSign(const QPoint& position) const override;

    void keyPressEvent(QKeyEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void updateGeometries() override;

private:
    /// A gap between the children of a row, or the row itself (MenuDesignerView::onTheRow).
    struct Place {
        /// Invalid is the top level.
        QModelIndex parent;
        int childIndex = 0;
    };

    /// Answers what a drop would do here.
    Qt::DropAction followDrag(const QPoint& pointer);
    /// How far the rows go on while a drag rests here; 0 away from the edges and at the ends.
    int scrollStepAt(const QPoint& pointer) const;
    void scrollAtEdges();
    Place placeAt(const QPoint& pointer) const;
    Place gapBetween(QModelIndex above, const QModelIndex& below, int pointerX) const;
    void mark(const std::optional<Place>& place);
    void paintMark(QPainter& painter) const;
    int gapY(const Place& gap) const;
    bool isInside(const QPoint& screenPosition) const;

    MenuDesignerView& m_designer;
    QStringList m_draggedLines;
    QPersistentModelIndex m_rowUnderDrag;
    QTimer m_openingTimer;
    QTimer m_scrollTimer;
    int m_stepsAtEdge = 0;
    QElapsedTimer m_sinceLetter;
    /// Where the rows land if the button is released now.
    std::optional<Place> m_markedPlace;
};
