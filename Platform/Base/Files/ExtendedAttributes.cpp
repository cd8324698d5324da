/*
 * Reads, writes, removes and lists the extended attributes of one path, hiding the "user." prefix
 * from callers. Each method picks the system call that follows links or the one that doesn't, and
 * turns a failure into an exception. Values and name lists share one reading loop, because the
 * size of both must be asked for first.
 */
#include "Platform/Base/Files/ExtendedAttributes.h"

#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/SystemError.h"

#include <sys/xattr.h>

namespace {

// The name space that is open to everybody; callers don't see it.
constexpr char prefix[] = "user.";

// "tag" becomes "user.tag".
QByteArray systemName(const QString& name) { return prefix + name.toUtf8(); }

[[noreturn]] void fail(const QByteArray& path)
{
    // Saved first, since the calls below may change errno.
    const int number = errno;
    auto place = pathText(path);
    if (number == EOPNOTSUPP)
        place += ": " + localized("此磁盘不能保存标签和注释。");
    throw SystemError(number, place);
}

/// Asks for the size, then for the bytes; again when they have grown meanwhile.
template <class Read> QByteArray readWhole(const QByteArray& path, Read read)
{
    // If a value grows from 10 to 14 bytes between the two calls, the second fails with ERANGE and
    // the loop asks again. If it shrinks to 6, only those 6 are returned.
    while (true) {
        const auto size = read(nullptr, 0);
        if (size < 0)
            fail(path);
        QByteArray bytes(size, '\0');
        // A size of 0 would ask for the size once more instead of reading, so an empty value is
        // returned at once.
        const auto length = size == 0 ? 0 : read(bytes.data(), size_t(size));
        if (length >= 0)
            return bytes.first(length);
        if (errno != ERANGE)
            fail(path);
    }
}

}

ExtendedAttributes::ExtendedAttributes(const QString& path, Links links)
    : m_path(pathBytes(path))
    , m_links(links)
{
}

// A name that the file doesn't carry throws, too; an empty result means that the value itself is
// empty.
QByteArray ExtendedAttributes::value(const QString& name) const
{
    const auto attribute = systemName(name);
    const auto get = m_links == Links::Followed ? ::getxattr : ::lgetxattr;
    return readWhole(m_path, [&](char* buffer, size_t size) {
        return get(m_path.constData(), attribute.constData(), buffer, size);
    });
}

void ExtendedAttributes::setValue(const QString& name, const QByteArray& value)
{
    const auto set = m_links == Links::Followed ? ::setxattr : ::lsetxattr;
    // With 0 as flags it doesn't matter whether the name exists already.
    if (set(m_path.constData(), systemName(name).constData(), value.constData(),
            size_t(value.size()), 0)
        != 0)
        fail(m_path);
}

// Removing a name that isn't there is an error as well.
void ExtendedAttributes::remove(const QString& name)
{
    const auto remove = m_links == Links::Followed ? ::removexattr : ::lremovexattr;
    if (remove(m_path.constData(), systemName(name).constData()) != 0)
        fail(m_path);
}

QStringList ExtendedAttributes::names() const
{
    const auto readNames = m_links == Links::Followed ? ::listxattr : ::llistxattr;
    const auto list = readWhole(m_path,
        [&](char* buffer, size_t size) { return readNames(m_path.constData(), buffer, size); });
    QStringList names;
    // Each name ends with a zero byte, so the split leaves an empty last piece, which the prefix
    // test drops along with other name spaces: "user.tag" and "security.x" give just "tag".
    for (const auto& name : list.split('\0')) {
        // sizeof counts the closing zero of the prefix, hence 6 - 1 = 5 letters to cut.
        if (name.startsWith(prefix))
            names.append(QString::fromUtf8(name.mid(sizeof prefix - 1)));
    }
    return names;
}
