#pragma once

/// Gives an item another name unless something has it already. Names count from open folders, as
/// with `renameat`. False, with errno set, when that fails.
bool renameExclusively(int fromFolder, const char* from, int toFolder, const char* to);
