#include "Core/Data/VersionComparator.h"
#include "Core/Updates/SignedUpdate.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/Archive.h"
#include "Platform/Base/Files/FileDescriptor.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/ItemExchange.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Values/Digest.h"
#include "Platform/Base/Values/UniqueId.h"
#include "UpdateInstaller/RunningPrograms.h"

#include <clocale>
#include <cstdio>
#include <fcntl.h>
#include <filesystem>
#include <QCoreApplication>
#include <QFileInfo>
#include <QUuid>
#include <sys/file.h>

namespace fs = std::filesystem;

namespace {

/// The archive isn't what the publisher has signed, or not for this bundle.
class Refusal : public AppError {
public:
    explicit Refusal(const QString& reason)
        : AppError("UpdateInstaller", SignedUpdate::refusalStatus, reason)
    {
    }
};

/// A folder of our own beside the bundle, gone at the end with all it holds. One that is left from
/// an installation that was killed goes first.
class PrivateFolder {
public:
    explicit PrivateFolder(const QString& neighbour)
        : path(neighbour + '/' + prefix + uniqueId())
    {
        for (const auto& name : Files::list(neighbour)) {
            const auto folder = neighbour + '/' + name;
            // Others may call theirs by the same word.
            const bool isOurs = name.startsWith(prefix) && !QUuid(name.mid(prefix.size())).isNull();
            if (isOurs && lock(folder))
                remove(folder);
        }
        Files::makeFolder(path, 0700);
        m_lock = lock(path);
    }
    ~PrivateFolder() { remove(path); }
    PrivateFolder(const PrivateFolder&) = delete;
    PrivateFolder& operator=(const PrivateFolder&) = delete;

    const QString path;

private:
    static inline const QString prefix = QStringLiteral(".update-");

    /// Nothing while another installation holds it.
    static FileDescriptor lock(const QString& folder)
    {
        FileDescriptor descriptor(
            open(pathBytes(folder).constData(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        return descriptor && flock(descriptor.number(), LOCK_EX | LOCK_NB) == 0
            ? std::move(descriptor)
            : FileDescriptor();
    }
    static void remove(const QString& folder)
    {
        try {
            Files::remove(folder);
        } catch (const FileError& error) {
            std::fprintf(stderr, "%s\n", qUtf8Printable(error.text()));
        }
    }

    FileDescriptor m_lock;
};

void requireSignature(const QString& archive, const QStringList& arguments, const Bundle& running)
{
    const SignedUpdate update {
        .version = arguments.at(2),
        .build = arguments.at(3),
        .length = QFileInfo(archive).size(),
        .sha256 = QString::fromLatin1(Digest::ofFile(archive).toHex()),
    };
    if (!update.isSigned(arguments.at(4), running.setting("TVLUpdateKey").value_or(QString())))
        throw Refusal("The signature doesn't fit the update.");
    const auto runningBuild = running.setting("CFBundleVersion").value_or(QString());
    if (VersionComparator::compare(update.build, runningBuild) <= 0)
        throw Refusal("The update isn't newer than the installed version.");
}

/// The unpacked bundle must be what was signed.
void requireBundle(const Bundle& unpacked, const Bundle& running, const QString& build)
{
    const QFileInfo executable(unpacked.program());
    if (unpacked.identifier() != running.identifier()
        || unpacked.setting("CFBundleVersion") != build || !executable.isFile()
        || executable.isSymLink() || !executable.isExecutable())
        throw Refusal("The update holds another program.");
}

/// Every user may run the program, and only its owner change it, whatever rights the archive gives:
/// the root helper serves no copy that others can change.
void setPermissions(const QString& folder)
{
    for (const auto& entry : fs::recursive_directory_iterator(pathBytes(folder).constData())) {
        if (entry.is_symlink())
            continue;
        const bool isOpen
            = (entry.status().permissions() & fs::perms::owner_exec) != fs::perms::none;
        fs::permissions(entry.path(), fs::perms(isOpen ? 0755 : 0644));
    }
}

void installUpdate(const QStringList& arguments)
{
    const auto& running = Bundle::main();
    const auto bundle = QFileInfo(running.path()).path();
    const PrivateFolder folder(QFileInfo(bundle).path());

    // Everything is checked on a copy that nobody else can change meanwhile.
    const auto archive = folder.path + "/update.tar.gz";
    Files::copy(arguments.at(1), archive);
    // The copy of a link leads to what its owner can still change.
    if (Files::isLink(archive))
        throw Refusal("The update is a link.");
    requireSignature(archive, arguments, running);

    const auto unpacked = folder.path + "/unpacked";
    Archive::extract(archive, unpacked);
    const auto newBundle = unpacked + "/Tevolta Pro.app";
    if (Files::list(unpacked) != QStringList("Tevolta Pro.app"))
        throw Refusal("The update holds more than the program.");
    requireBundle(Bundle(newBundle + "/Contents"), running, arguments.at(3));
    setPermissions(unpacked);

    exchangeItems(newBundle, bundle);
    // The old version's extension would go on answering the file manager. It now lies where the new
    // one was unpacked.
    endProcessesIn(newBundle + "/Contents/PlugIns");
}

}

/// `install-update ARCHIVE VERSION BUILD SIGNATURE`, possibly as root: trusts nothing it is told.
int main(int argc, char** argv)
{
    std::setlocale(LC_CTYPE, "C.UTF-8");
    const QCoreApplication application(argc, argv);
    if (argc != 5) {
        std::fputs("usage: install-update ARCHIVE VERSION BUILD SIGNATURE\n", stderr);
        return 1;
    }
    try {
        installUpdate(QCoreApplication::arguments());
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", qUtf8Printable(errorText(error)));
        return dynamic_cast<const Refusal*>(&error) ? SignedUpdate::refusalStatus : 1;
    }
}
