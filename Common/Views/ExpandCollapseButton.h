#pragma once

#include <QToolButton>

class QTreeView;

/// Closes all groups of an outline, and opens them again.
class ExpandCollapseButton : public QToolButton {
    Q_OBJECT
public:
    explicit ExpandCollapseButton(QTreeView& outline);

private:
    void toggle();
    void showState();

    QTreeView& m_outline;
    /// What the button did last, whatever has become of single groups.
    bool m_isAllExpanded = true;
};
