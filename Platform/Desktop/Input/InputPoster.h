#pragma once

#include "Platform/Base/Service.h"

#include <QList>
#include <QPoint>

/// Presses keys and buttons as if the user did. From any thread.
class InputPoster : public Service<InputPoster> {
public:
    struct Record {
        enum class Kind {
            KeyDown,
            KeyUp,
            ButtonDown,
            ButtonUp,
            /// The pointer goes to the point.
            Move,
            /// One notch; the buttons 4 to 7 stand for up, down, left and right.
            Wheel,
        };
        Kind kind;
        /// What the key gives in the layout that is in use, as an X11 keysym.
        quint32 key = 0;
        /// 1 left, 2 middle, 3 right; pressed at this point, in the server's pixels.
        int button = 0;
        QPoint point {};
        /// A mask of KeyCodes::Modifier: pressed before this goes down, let go after it is up.
        quint64 modifiers = 0;

        bool operator==(const Record&) const = default;
    };

    /// Posts all in order, as if nobody held Shift, Ctrl, Alt or Super. False when a key is
    /// missing in the layout or the server takes no input; then nothing was posted.
    virtual bool post(const QList<Record>& records) = 0;
    /// The user still holds this button; another press of it would be lost.
    virtual bool isHeld(int button) = 0;
    /// For a while, until the user has let go of the shortcut that has led here. Never on the main
    /// thread.
    static void waitForShortcut();

    static InputPoster& real();
};
