#pragma once

#include "Platform/Base/Service.h"

#include <QString>

/// Plays short sound files.
class SoundPlayer : public Service<SoundPlayer> {
public:
    /// Starts the sound; false when the file can't be read as one. Without a sound server nothing
    /// is heard.
    virtual bool play(const QString& path) = 0;

    static SoundPlayer& real();
};
