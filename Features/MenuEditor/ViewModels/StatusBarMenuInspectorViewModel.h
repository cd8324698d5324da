#pragma once

#include "Features/MenuEditor/ViewModels/InspectorViewModel.h"

/// The form of an item of the status-bar menu.
class StatusBarMenuInspectorViewModel : public InspectorViewModel {
public:
    using InspectorViewModel::InspectorViewModel;

    bool needsTargetPath() const override { return actionType() == ActionType::openFolder; }

protected:
    const ActionTypeNames& actionTypeNames() const override;
};
