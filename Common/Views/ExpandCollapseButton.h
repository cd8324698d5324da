#pragma once

#include <QToolButton>

class QTreeView;

/// Closes all groups of an outline, and opens them again.
class ExpandCollapseButton : public QToolButton {
    Q_OBJECT
public:
    explicit ExpandCollapseButton(QTreeView& outline);

    /// Opens all groups, so that the next click closes them.
    void expandAll();

private:
    void toggle();
    void followGroups();
    void showState();

    QTreeView& m_outline;
    /// What was done last to all of them, whatever has become of some groups since.
    bool m_isAllExpanded = true;
};
