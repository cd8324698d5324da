#pragma once

#include "Platform/Base/Service.h"

#include <QString>

/// Plays sound files of any length.
class SoundPlayer : public Service<SoundPlayer> {
public:
    /// Starts the sound; false when the file can't be read as one. Without a sound server nothing
    /// is heard.
    virtual bool play(const QString& path) = 0;
    /// The same, but waits until the sound server has taken it; false when there is none.
    virtual bool playAudibly(const QString& path) = 0;

    static SoundPlayer& real();
};
