#pragma once

#include "Features/MenuEditor/ViewModels/MenuDisplayType.h"

#include <array>
#include <functional>
#include <QPointer>
#include <QWidget>

class OnboardingMask;

/// Shows a newcomer around a menu editor: library, menu, inspector.
class OnboardingGuide : public QObject {
    Q_OBJECT
public:
    /// The user default that is true once a tour has ended. Those who start tours keep it.
    static inline const QString hasShownKey = QStringLiteral("hasShownMenuEditorOnboarding");

    /// Library, designer and inspector, in this order.
    using Panes = std::array<QPointer<QWidget>, 3>;

    ~OnboardingGuide() override;

    /// A tour of the context menu may end by telling where to find that menu. The completion runs
    /// once, however the tour ends, and may delete the guide.
    void start(QWidget* editor, const Panes& panes, MenuDisplayType menuType,
        bool endsWithGetStarted, std::function<void()> completion);

private:
    struct Step {
        QString title;
        QString body;
        /// Where the explanation stands, seen from the middle of the pane.
        Qt::Edge side;
    };
    static std::array<Step, 3> stepsFor(MenuDisplayType menuType);

    void showCurrentStep();
    void nextStep();
    void finish();
    void showGetStartedAlert();

    QPointer<QWidget> m_editor;
    Panes m_panes;
    QPointer<OnboardingMask> m_mask;
    std::array<Step, 3> m_steps;
    size_t m_currentStep = 0;
    bool m_endsWithGetStarted = false;
    std::function<void()> m_completion;
};
