#pragma once

#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Service.h"

#include <functional>
#include <optional>
#include <QColor>

/// Lets the user pick a colour from anywhere on the screen.
class ColorSampler : public Service<ColorSampler> {
public:
    /// Once, on the main thread; no colour when the user cancels.
    using Completion = std::function<void(const std::optional<QColor>& color)>;
    /// On the main thread. The answer closes the sampler without a word.
    virtual Disposable show(Completion completion) = 0;

    static ColorSampler& real();
};
