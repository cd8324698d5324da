#pragma once

#include "Common/Views/PaneWidths.h"

#include <QSplitter>
#include <QTimer>

/// Three panes whose widths the user chooses. They are kept under a name of their own.
class PaneSplitter : public QSplitter {
    Q_OBJECT
public:
    /// The minimums are also what a new user begins with; the middle pane takes the rest.
    PaneSplitter(QString autosaveName, const PaneWidths& minimums);
    ~PaneSplitter() override;

    void addPanes(const std::array<QWidget*, 3>& panes);
    /// Call once the panes are there.
    void restoreWidths();

protected:
    QSplitterHandle* createHandle() override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void noteWidths();
    void fit();
    void saveWidths();

    const QString m_autosaveName;
    const PaneWidths m_minimums;
    /// By the user. They come back when a window that was too narrow has room again.
    PaneWidths m_chosen;
    QTimer m_saving;
};
