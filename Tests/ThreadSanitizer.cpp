#include <cstdarg>
#include <cstdio>
#include <dlfcn.h>
#include <sched.h>

// Part of each test program under the thread sanitizer, which takes what its libraries do for
// faults of the program.

// The standard library counts who holds an exception where the sanitizer can't see it. The last one
// deletes it, after all others have read it. Qt's connections to the bus look at registered objects
// under locks of a kind that it can't see either.
extern "C" const char* __tsan_default_suppressions()
{
    return "race:std::__exception_ptr::exception_ptr::_M_release\n"
           "race:GnomeSession::metaObject\n";
}

// QProcess starts its children inside the memory of their parent, and there the sanitizer marks the
// starting thread as a forked process: it doesn't see any more what that thread locks, and reports
// races that are none. A child with memory of its own marks itself alone.
extern "C" int clone(int (*work)(void*), void* stack, int flags, void* argument, ...)
{
    va_list more;
    va_start(more, argument);
    auto* parentNumber = va_arg(more, pid_t*);
    auto* storage = va_arg(more, void*);
    auto* childNumber = va_arg(more, pid_t*);
    va_end(more);
    static const auto original = reinterpret_cast<decltype(&clone)>(dlsym(RTLD_NEXT, "clone"));
    return original(work, stack, flags & ~CLONE_VM, argument, parentNumber, storage, childNumber);
}

// The speech library cancels its thread while that reads a line. Inside the sanitizer's own
// function for it, the thread would end in a state that ends the process.
extern "C" ssize_t __getdelim(char** line, size_t* size, int end, FILE* file)
{
    static const auto original = reinterpret_cast<decltype(&__getdelim)>(
        dlsym(dlopen("libc.so.6", RTLD_NOW | RTLD_NOLOAD), "__getdelim"));
    return original(line, size, end, file);
}
