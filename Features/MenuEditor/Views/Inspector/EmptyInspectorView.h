#pragma once

#include "Common/Views/EmptyStateView.h"

/// Stands in the inspector pane while no single item is selected.
class EmptyInspectorView : public EmptyStateView {
    Q_OBJECT
public:
    explicit EmptyInspectorView(QWidget* parent = nullptr);
    void showSelectedCount(int count);
};
