/*
 * Fills in environment variables before main() runs, derived from where the running program lies.
 */
#include <cstdlib>
#include <filesystem>
#include <QtGlobal>

namespace {

void setDefault(const char* name, const std::filesystem::path& value)
{
    // The last argument keeps a value that is already set, so whoever starts the program can
    // override it.
    setenv(name, value.c_str(), false);
}

/// What a program in build/<preset>/tests finds around it, whoever has started it.
[[maybe_unused]] const bool isPrepared = [] {
    const auto program = std::filesystem::read_symlink("/proc/self/exe");
    // From /w/build/debug/tests/Some, this is /w/build/debug, and the sources are /w.
    const auto build = program.parent_path().parent_path();
    setDefault("TEVOLTA_BUNDLE", build / "Tevolta Pro.app/Contents");
    setDefault("TEVOLTA_SOURCES", build.parent_path().parent_path());
    if (qEnvironmentVariableIsEmpty("DISPLAY") && qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY"))
        setDefault("QT_QPA_PLATFORM", "offscreen");
    return true;
}();

}
