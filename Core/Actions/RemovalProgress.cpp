#include "Core/Actions/RemovalProgress.h"

#include "Platform/Base/Localized.h"
#include "Platform/Base/Session/LogoutWarning.h"

#include <atomic>

using namespace std::chrono_literals;

namespace {

constexpr auto moment = 1s;

std::atomic<int> count = 0;

}

RemovalProgress::RemovalProgress(const QString& title)
    : m_title(title)
    , m_panel(title, localized("正在删除…"), moment)
{
    ++count;
}

RemovalProgress::~RemovalProgress() { --count; }

bool RemovalProgress::goesOn()
{
    if (!m_logoutWarning && std::chrono::steady_clock::now() - m_start > moment)
        m_logoutWarning = warnBeforeLogout(m_title);
    return !m_panel.isCancelled();
}

bool RemovalProgress::exists() { return count > 0; }
