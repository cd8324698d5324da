/*
 * Offers input simulation to plugins: each method checks the accessibility permission and then
 * passes its arguments to InputSimulation. Failures of either step reach the caller as exceptions.
 */
#include "Core/UI/InputSimulation.h"
#include "Core/UI/MainAppService.h"
#include "Platform/Base/AppError.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Devices/PrivacyState.h"

namespace {

// Has to come before every call that sends input. It asks anew each time, so a permission
// withdrawn meanwhile counts at the next call.
void requireAccess()
{
    if (!PrivacyState::shared().accessibility().value())
        throw AppError("MainAppService", 0, "Accessibility permission required");
}

// Given as goesOn, so typing, clicks, drags and scrolling started here run to their end.
bool always() { return true; }

// Fixed at six decimals: 1.5 and 2 give (1.500000,2.000000).
QString pointText(double x, double y)
{
    return '(' + QString::number(x, 'f', 6) + ',' + QString::number(y, 'f', 6) + ')';
}

}

void MainAppService::simulateKeyboardType(const QString& text)
{
    // The text itself may be a password.
    Log::info("[MainAppService] simulateKeyboardType: ", text.size(), " characters");
    requireAccess();
    InputSimulation::type(text, always);
}

void MainAppService::simulateKeyPress(const QString& key, const QStringList& modifiers)
{
    Log::info("[MainAppService] simulateKeyPress: key=", key, ", modifiers=", modifiers.join('+'));
    requireAccess();
    InputSimulation::pressKey(key, modifiers);
}

void MainAppService::simulateMouseClick(
    double x, double y, const QString& button, int clicks, const QStringList& modifiers)
{
    // Written before the permission is checked, so refused clicks show up in the log too.
    Log::info("[MainAppService] simulateMouseClick: ", pointText(x, y), ", button=", button,
        ", clicks=", clicks);
    requireAccess();
    InputSimulation::click(
        { x, y }, { .button = button, .count = clicks, .modifiers = modifiers }, always);
}

void MainAppService::simulateMouseMove(double x, double y)
{
    requireAccess();
    InputSimulation::move({ x, y });
}

void MainAppService::simulateMouseDrag(
    double fromX, double fromY, double toX, double toY, const QString& button, double duration)
{
    Log::info("[MainAppService] simulateMouseDrag: ", pointText(fromX, fromY), " -> ",
        pointText(toX, toY));
    requireAccess();
    InputSimulation::drag({ fromX, fromY }, { toX, toY }, button, duration, always);
}

void MainAppService::simulateMouseScroll(int deltaX, int deltaY)
{
    requireAccess();
    // Whole numbers pass the range check and lose nothing to truncation.
    InputSimulation::scroll(deltaX, deltaY, always);
}
