// Registers the extension that answers the file manager, and switches it on and off.

#include "Platform/Base/AppError.h"
#include "Platform/Base/Session/ExtensionRegistry.h"

#include <iostream>
#include <QCoreApplication>

using ExtensionRegistry::Registration;

namespace {

constexpr auto usage = "Usage: pluginkit -m -v -i ID | -e use -i ID | -e ignore -i ID | -r PATH";

AppError failure(const QString& text) { return AppError("pluginkit", 1, text); }

/// The extension with this identifier in the bundle that this program lies in.
std::optional<Bundle> ownExtension(const QString& identifier)
{
    for (const auto& extension : Bundle::main().plugIns()) {
        if (extension.identifier() == identifier)
            return extension;
    }
    return std::nullopt;
}

void list(const Registration& registration)
{
    // The registered path is that of the bundle itself, while Bundle is given the Contents folder
    // within it.
    const Bundle extension(registration.path + "/Contents");
    // All five texts go into a single arg() call, so a path that contains "%1" is not taken for a
    // placeholder. An extension in use gives "+    ID(1.0)", then time and path after tabs.
    const auto line = QString("%1    %2(%3)\t%4\t%5\n")
                          .arg(registration.isInUse ? "+" : "-", registration.identifier,
                              extension.setting("CFBundleShortVersionString").value_or("?"),
                              registration.time.toUTC().toString("yyyy-MM-dd HH:mm:ss +0000"),
                              registration.path);
    std::cout << line.toStdString();
}

void use(const std::optional<Registration>& registration, const QString& identifier)
{
    if (registration)
        ExtensionRegistry::setInUse(*registration, true);
    else
        ExtensionRegistry::add(*ownExtension(identifier));
}

void ignore(const std::optional<Registration>& registration, const QString& identifier)
{
    if (registration)
        ExtensionRegistry::setInUse(*registration, false);
    // Also done without a registration, as a process may run all the same.
    ExtensionRegistry::endRunning(identifier);
}

void remove(const QString& path)
{
    // The path must match to the letter: one with an additional slash at its end counts as not
    // registered. Only the first match is removed.
    for (const auto& registration : ExtensionRegistry::registrations()) {
        if (registration.path != path)
            continue;
        ExtensionRegistry::remove(registration);
        ExtensionRegistry::endRunning(registration.identifier);
        return;
    }
    throw failure("No extension is registered at " + path);
}

void run(const QStringList& arguments)
{
    if (arguments.size() == 2 && arguments[0] == "-r")
        return remove(arguments[1]);
    if (arguments.size() != 4 || arguments[2] != "-i")
        throw failure(usage);

    const auto& identifier = arguments[3];
    const auto registration = ExtensionRegistry::registration(identifier);
    // Checked before the operation is looked at, so an unknown identifier fails even when it is
    // merely to be listed.
    if (!registration && !ownExtension(identifier))
        throw failure("There is no extension " + identifier);

    // For "-e use -i ID" this is "-e", "use". Listing a known extension that isn't registered
    // prints nothing and still succeeds.
    const auto operation = arguments.mid(0, 2);
    if (operation == QStringList { "-e", "use" })
        use(registration, identifier);
    else if (operation == QStringList { "-e", "ignore" })
        ignore(registration, identifier);
    else if (operation != QStringList { "-m", "-v" })
        throw failure(usage);
    else if (registration)
        list(*registration);
}

}

int main(int argc, char** argv)
{
    const QCoreApplication application(argc, argv);
    int status = 0;
    try {
        run(application.arguments().mid(1));
    } catch (const std::exception& error) {
        std::cerr << errorText(error).toStdString() << '\n';
        status = 1;
    }
    // quick_exit() doesn't flush the C++ streams, so without this the line from list() could get
    // lost when the output goes to a pipe.
    std::cout.flush();
    // The thread of the bus connection is often still at its start, and Qt prints warnings when
    // it is taken down then.
    std::quick_exit(status);
}
