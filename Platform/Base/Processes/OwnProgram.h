#pragma once

/// Does another file lie now where this program was started from, as after an installation?
bool isOwnProgramReplaced();
