#pragma once

#include "Features/MenuEditor/Views/MenuDisplayType.h"

#include <array>
#include <functional>
#include <QPointer>
#include <QWidget>

/// The short tour of a menu editor.
class OnboardingGuide {
public:
    /// The entry of the user defaults that tells whether a tour has ended.
    static inline const QString hasShownKey = QStringLiteral("hasShownMenuEditorOnboarding");

    /// Library, designer and inspector, in this order.
    using Panes = std::array<QPointer<QWidget>, 3>;

    /// The completion is called when the tour has ended, however it did.
    void start(QWidget* editor, const Panes& panes, MenuDisplayType menuType,
        bool endsWithGetStarted, std::function<void()> completion);

private:
    std::function<void()> m_completion;
};
