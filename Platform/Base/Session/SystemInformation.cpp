#include "Platform/Base/Session/SystemInformation.h"

#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/MountTable.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/SystemText.h"

#include <cerrno>
#include <limits>
#include <pwd.h>
#include <QDir>
#include <QFile>
#include <QLocale>
#include <QSysInfo>
#include <QTimeZone>
#include <QUuid>
#include <sys/statvfs.h>
#include <time.h>
#include <unistd.h>
#include <vector>

namespace {

constexpr auto descriptionFolder = "/sys/class/dmi/id";

struct Account {
    QString name;
    QString fullName;
};

Account account()
{
    std::vector<char> buffer(16 * 1024);
    passwd entry {};
    passwd* found = nullptr;
    getpwuid_r(geteuid(), &entry, buffer.data(), buffer.size(), &found);
    if (!found)
        return { QString::number(geteuid()), {} };
    // Room and telephone numbers follow the name.
    return { QString::fromLocal8Bit(entry.pw_name),
        QString::fromLocal8Bit(entry.pw_gecos).section(',', 0, 0) };
}

/// The name that a folder of links has for a device.
std::optional<QString> nameIn(const QString& folder, const QString& device)
{
    for (const auto& link : QDir(folder).entryInfoList(QDir::System | QDir::Files)) {
        if (link.canonicalFilePath() == device)
            return link.fileName();
    }
    return std::nullopt;
}

/// Servers without a limit tell of more than there are numbers for.
quint64 bytesIn(quint64 blocks, quint64 blockSize)
{
    qint64 bytes = 0;
    return __builtin_mul_overflow(blocks, blockSize, &bytes) ? std::numeric_limits<qint64>::max()
                                                             : bytes;
}

}

QString SystemInformation::kernelRelease() { return QSysInfo::kernelVersion(); }

QString SystemInformation::hostName() { return QSysInfo::machineHostName(); }

QString SystemInformation::userName() { return account().name; }

QString SystemInformation::fullUserName()
{
    const auto user = account();
    return user.fullName.isEmpty() ? user.name : user.fullName;
}

int SystemInformation::processorCount() { return int(sysconf(_SC_NPROCESSORS_ONLN)); }

double SystemInformation::uptime()
{
    timespec time {};
    clock_gettime(CLOCK_BOOTTIME, &time);
    return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
}

SystemInformation::Space SystemInformation::memory()
{
    const auto lines = systemText("/proc/meminfo").split('\n');
    const auto bytes = [&](const QString& name) -> quint64 {
        for (const auto& line : lines) {
            if (line.startsWith(name + ':'))
                return line.simplified().section(' ', 1, 1).toULongLong() * 1024;
        }
        return 0;
    };
    return { bytes("MemTotal"), bytes("MemFree") };
}

SystemInformation::Space SystemInformation::disk(const QString& path)
{
    struct statvfs space { };
    if (statvfs(pathBytes(path).constData(), &space) != 0)
        throw FileError::fromSystem(FileError::Access::Reading, errno, path);
    return { bytesIn(space.f_blocks, space.f_frsize), bytesIn(space.f_bavail, space.f_frsize) };
}

QString SystemInformation::deviceModel()
{
    const auto product = systemText(QLatin1String(descriptionFolder) + "/product_name");
    return product.isEmpty() ? systemText("/proc/device-tree/model") : product;
}

bool SystemInformation::hasDescription() { return QFile::exists(descriptionFolder); }

std::optional<QString> SystemInformation::serialNumber()
{
    const auto number = systemText(QLatin1String(descriptionFolder) + "/product_serial");
    return number.isEmpty() ? std::nullopt : std::optional(number);
}

std::optional<QString> SystemInformation::machineId()
{
    const auto digits = QByteArray::fromHex(systemText("/etc/machine-id").toLatin1());
    if (digits.size() != 16)
        return std::nullopt;
    return QUuid::fromRfc4122(digits).toString(QUuid::WithoutBraces).toUpper();
}

std::optional<QString> SystemInformation::diskDevice(const QString& path)
{
    const auto mounts = Files::contents("/proc/self/mountinfo");
    const auto device = MountTable::sourceOf(behindLinks(path), mounts);
    return device.startsWith("/dev/") ? std::optional(device) : std::nullopt;
}

std::optional<QString> SystemInformation::diskId(const QString& device)
{
    const auto target = QFileInfo(device).canonicalFilePath();
    if (target.isEmpty())
        return std::nullopt;
    // Some partitions and file systems have a short number instead.
    constexpr auto uuidLength = 36;
    for (const auto* folder : { "/dev/disk/by-partuuid", "/dev/disk/by-uuid" }) {
        const auto name = nameIn(folder, target);
        if (name && name->size() == uuidLength)
            return name->toUpper();
    }
    return std::nullopt;
}

QString SystemInformation::locale()
{
    const auto name = QLocale::system().name();
    return name == "C" ? QStringLiteral("en_US") : name;
}

QString SystemInformation::timeZone() { return QString::fromUtf8(QTimeZone::systemTimeZoneId()); }
