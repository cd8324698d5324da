#pragma once

#include <QString>

/// The text as one word of a shell's command line, whatever characters it has.
inline QString shellWord(QString text) { return '\'' + text.replace('\'', "'\\''") + '\''; }
