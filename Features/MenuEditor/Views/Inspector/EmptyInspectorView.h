#pragma once

#include "Common/Views/BaseView.h"

/// Stands in the inspector pane while no single item is selected.
class EmptyInspectorView : public BaseView {
    Q_OBJECT
public:
    explicit EmptyInspectorView(QWidget* parent = nullptr);
};
