#include "Platform/Base/Files/SharedMemory.h"

#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/FileDescriptor.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/MountTable.h"
#include "Platform/Base/Files/PathBytes.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/mman.h>
#include <sys/vfs.h>

bool canShareMemory(const QString& file)
{
    // Of a home folder on a server each computer has a memory of its own. Who is logged in at two
    // of them would lose what one has written.
    if (MountTable::isOnNetwork(behindLinks(file), Files::contents("/proc/self/mountinfo")))
        return false;
    const FileDescriptor descriptor(open(pathBytes(file).constData(), O_RDWR | O_CLOEXEC));
    struct statfs disk;
    if (!descriptor || fstatfs(descriptor.number(), &disk) != 0)
        return false;
    // On a full disk the process that writes where nothing is reserved ends. Btrfs puts each change
    // to a new place, and SQLite reserves one byte in so many: smaller blocks leave gaps.
    constexpr int reservedStep = 4096;
    if (disk.f_type == BTRFS_SUPER_MAGIC || disk.f_bsize < reservedStep)
        return false;
    // Some shares refuse it.
    constexpr size_t size = 1;
    auto* const memory
        = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, descriptor.number(), 0);
    return memory != MAP_FAILED && munmap(memory, size) == 0;
}
