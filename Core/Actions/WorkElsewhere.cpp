/*
 * Counts the living objects in an atomic number, so that exists() can be asked from any thread
 * without a lock.
 */
#include "Core/Actions/WorkElsewhere.h"

#include "Platform/Base/Session/LogoutWarning.h"

#include <atomic>

namespace {

std::atomic<int> count = 0;

}

WorkElsewhere::WorkElsewhere(const QString& title)
    : m_logoutWarning(warnBeforeLogout(title))
{
    ++count;
}

WorkElsewhere::~WorkElsewhere() { --count; }

bool WorkElsewhere::exists() { return count > 0; }
