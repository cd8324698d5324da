/*
 * Turns typing, key presses, clicks, drags and scrolling into records for InputPoster, or hands
 * text to TextTyping. Points, key names and scroll distances are checked before anything is sent,
 * so a bad one throws without leaving a gesture half done. Typing, key presses, clicks and drags
 * hold a KeptRequest until they leave, whether by return or by exception. Clicks, drags and wheel
 * turns ask goesOn between portions and return quietly once it says no.
 */
#include "Core/UI/InputSimulation.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Values/KeyNames.h"
#include "Platform/Desktop/Input/InputPoster.h"
#include "Platform/Desktop/Input/TextTyping.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/UserRequest.h"

#include <cmath>
#include <limits>
#include <thread>

namespace {

using Record = InputPoster::Record;
using Kind = Record::Kind;

AppError failure(const QString& text) { return { "InputSimulation", 0, text }; }
AppError noMouseEvent() { return failure("Failed to create mouse event"); }

// The numbers are those of X: 1 left, 2 middle, 3 right. Case does not matter, so "Right" gives 3.
int buttonNamed(const QString& name)
{
    const auto lower = name.toLower();
    if (lower == "right")
        return 3;
    return lower == "middle" || lower == "center" ? 2 : 1;
}

/// The server stops the pointer at the edge of the screens, however far beyond a point lies.
QPoint pixelAt(const QPointF& point)
{
    // Clamping would let NaN through, and turning that into an int is undefined.
    if (!std::isfinite(point.x()) || !std::isfinite(point.y()))
        throw noMouseEvent();
    constexpr double farthest = 32767;
    // 40000.4 becomes 32767, and -12.5 becomes -13, since halves round away from zero.
    return { int(std::clamp(std::round(point.x()), -farthest, farthest)),
        int(std::clamp(std::round(point.y()), -farthest, farthest)) };
}

/// What is pressed before a closed dialog has given the keys back gets lost.
void waitForWindowInUse() { DesktopWindows::shared().activeWindow(); }

/// The next question would open without the keys.
class KeptRequest {
public:
    // Runs while m_request still exists, and also when a failed post throws.
    ~KeptRequest() { m_request.renew(); }

private:
    const UserRequest::Kept m_request;
};

void post(const QList<Record>& records)
{
    if (!InputPoster::shared().post(records))
        throw noMouseEvent();
}

/// The wheel has whole notches only; a page moves about this far with each.
qint64 notches(double pixels)
{
    constexpr double pixelsOfNotch = 60;
    if (pixels == 0)
        return 0;
    // 90 pixels are 1.5 notches, rounded to 2. 10 pixels would round to none, so any distance but
    // zero makes at least 1.
    return std::max<qint64>(1, std::llround(std::abs(pixels) / pixelsOfNotch));
}

void turnWheel(int button, qint64 count, const InputSimulation::GoesOn& goesOn)
{
    constexpr qint64 atOnce = 20;
    // 45 notches go out as 20, 20 and 5. A stop takes effect between these batches, not within
    // one.
    for (qint64 done = 0; done < count && goesOn(); done += atOnce) {
        const Record notch { .kind = Kind::Wheel, .button = button };
        if (!InputPoster::shared().post(QList<Record>(std::min(atOnce, count - done), notch)))
            throw failure("Failed to create scroll event");
    }
}

}

void InputSimulation::type(const QString& text, const GoesOn& goesOn)
{
    waitForWindowInUse();
    const KeptRequest request;
    if (!TextTyping::type(text, goesOn))
        throw failure("Failed to create keyboard event");
}

void InputSimulation::pressKey(const QString& key, const QStringList& modifiers)
{
    const auto code = KeyNames::key(key);
    if (!code)
        throw failure("Unknown key: " + key);
    const auto symbol = *KeyCodes::x11Key(*code);
    // A lone character without modifiers goes through type() in lower case: "A" types "a". type()
    // does its own waiting and holds its own request, so that branch leaves before the ones below.
    const auto held = KeyNames::modifiers(modifiers) & KeyCodes::allModifiers;
    // French keyboards, for one, write digits only with Shift.
    if (held == 0 && key.size() == 1)
        return type(key.toLower(), [] { return true; });
    InputPoster::waitForShortcut();
    waitForWindowInUse();
    const KeptRequest request;
    const bool isPosted = InputPoster::shared().post({
        { .kind = Kind::KeyDown, .key = symbol, .modifiers = held },
        { .kind = Kind::KeyUp, .key = symbol, .modifiers = held },
    });
    if (!isPosted)
        throw failure("Failed to create keyboard event");
}

void InputSimulation::click(const QPointF& point, const Click& click, const GoesOn& goesOn)
{
    // Lies between clicks only: a count of 3 sleeps twice.
    constexpr auto pause = std::chrono::milliseconds(50);
    const auto pixel = pixelAt(point);
    const auto button = buttonNamed(click.button);
    const auto held = KeyNames::modifiers(click.modifiers) & KeyCodes::allModifiers;
    InputPoster::waitForShortcut();
    const KeptRequest request;
    for (qint64 number = 0; number < click.count && goesOn(); ++number) {
        if (number > 0)
            std::this_thread::sleep_for(pause);
        post({
            { .kind = Kind::ButtonDown, .button = button, .point = pixel, .modifiers = held },
            { .kind = Kind::ButtonUp, .button = button, .point = pixel, .modifiers = held },
        });
    }
}

void InputSimulation::move(const QPointF& point)
{
    post({ { .kind = Kind::Move, .point = pixelAt(point) } });
}

void InputSimulation::drag(const QPointF& from, const QPointF& to, const QString& button,
    double seconds, const GoesOn& goesOn)
{
    constexpr double longest = 3600;
    constexpr int fewestSteps = 10;
    constexpr double secondsOfStep = 0.01;
    // Checked before the division below, whose result has to fit an int: 3600 seconds give 360,000
    // steps. A negative time passes and counts as zero.
    if (!std::isfinite(seconds) || seconds > longest)
        throw noMouseEvent();
    const auto start = pixelAt(from);
    // Called only for its exception: an end that is not finite must be refused before the button
    // goes down.
    pixelAt(to);
    const auto number = buttonNamed(button);
    // One second makes 100 steps of 10 ms. 0.05 seconds would make only 5, so it gets 10 steps of
    // 5 ms.
    const int steps = std::max(fewestSteps, int(std::max(seconds, 0.0) / secondsOfStep));
    const std::chrono::duration<double> pause(std::max(seconds, 0.0) / steps);

    InputPoster::waitForShortcut();
    const KeptRequest request;
    post({ { .kind = Kind::ButtonDown, .button = number, .point = start } });
    auto pixel = start;
    // However it ends, no button stays down.
    for (int step = 1; step <= steps && goesOn(); ++step) {
        pixel = pixelAt(from + (to - from) * step / steps);
        // The result is ignored, because an exception here would skip the release after the loop.
        InputPoster::shared().post({ { .kind = Kind::Move, .point = pixel } });
        std::this_thread::sleep_for(pause);
    }
    // pixel is the last point reached, so a stopped drag lets go there and not at its intended
    // end.
    InputPoster::shared().post({ { .kind = Kind::ButtonUp, .button = number, .point = pixel } });
}

void InputSimulation::scroll(double horizontal, double vertical, const GoesOn& goesOn)
{
    // X treats the wheel as buttons: 4 up, 5 down, 6 left, 7 right.
    enum Button { Up = 4, Down, Left, Right };
    for (const auto delta : { horizontal, vertical }) {
        using Limits = std::numeric_limits<qint32>;
        // Written as a negation so that NaN, for which both comparisons are false, is refused too.
        // Both distances are checked before the wheel turns at all.
        if (!(std::trunc(delta) >= Limits::min() && std::trunc(delta) <= Limits::max()))
            throw failure("Failed to create scroll event");
    }
    InputPoster::waitForShortcut();
    const auto down = std::trunc(vertical);
    const auto across = std::trunc(horizontal);
    // Fractions are already cut off: 0.9 turns nothing, -1.5 counts as 1 pixel down and makes one
    // notch. Zero would pick Down, but it has no notches.
    turnWheel(down > 0 ? Up : Down, notches(down), goesOn);
    turnWheel(across > 0 ? Left : Right, notches(across), goesOn);
}
