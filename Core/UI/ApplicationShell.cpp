/*
 * Keeps a pointer to the shell constructed last; the destructor sets it back to null.
 */
#include "Core/UI/ApplicationShell.h"

namespace {

ApplicationShell* currentShell = nullptr;

}

ApplicationShell* ApplicationShell::current() { return currentShell; }

ApplicationShell::ApplicationShell() { currentShell = this; }

ApplicationShell::~ApplicationShell() { currentShell = nullptr; }
