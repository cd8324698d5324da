#include "Features/MenuEditor/Controllers/OnboardingGuide.h"

void OnboardingGuide::start(
    QWidget*, const Panes&, MenuDisplayType, bool, std::function<void()> completion)
{
    m_completion = std::move(completion);
}
