#pragma once

#include <QIcon>
#include <QStyledItemDelegate>

/// What a row of the editor's outlines shows, with the distances from its left edge. Their models
/// answer it for this role.
struct OutlineCell {
    static constexpr int role = Qt::UserRole;

    QString title;
    int titleX = 0;
    QIcon icon = {};
    int iconX = 0;
    /// For what doesn't appear in the menu.
    bool isFaint = false;
    bool hasSeparatorLine = false;
};

/// Paints the rows of the library and of the designer.
class OutlineCellDelegate : public QStyledItemDelegate {
    Q_OBJECT
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    void paint(QPainter* painter, const QStyleOptionViewItem& option,
        const QModelIndex& index) const override;
};
