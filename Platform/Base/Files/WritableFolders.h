#pragma once

#include <filesystem>

/// Gives the owner every right to the folder and to those in it, so that they can be changed and
/// removed. Links aren't followed, and what can't be changed stays as it is.
void makeFoldersWritable(const std::filesystem::path& folder);
