/*
 * Finds the bundle around a program by its path and answers questions from the bundle's
 * Info.plist. The constructor reads that file once; the accessors look things up in the parsed
 * value or build paths below Contents. A missing or unreadable Info.plist is no failure for the
 * caller: the object then just has no settings.
 */
#include "Platform/Base/Bundle.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/PropertyList.h"

#include <QFile>
#include <QLocale>

namespace {

QString mainContents()
{
    // Known also before there is an application object.
    auto folder = QFile::symLinkTarget("/proc/self/exe");
    // Goes up one folder at a time: "/a/X/Contents/Linux/tool" becomes "/a/X/Contents/Linux", then
    // "/a/X/Contents", which is returned.
    while (folder.contains('/')) {
        folder.truncate(folder.lastIndexOf('/'));
        if (folder.endsWith(QLatin1String("/Contents")))
            return folder;
    }
    return qEnvironmentVariable("TEVOLTA_BUNDLE");
}

}

const Bundle& Bundle::main()
{
    // Built on the first call and never freed, so code that runs while the process exits can still
    // use it.
    static const auto* bundle = new Bundle(mainContents());
    return *bundle;
}

Bundle::Bundle(QString contents)
    : m_path(std::move(contents))
{
    const auto file = m_path + "/Info.plist";
    if (m_path.isEmpty() || !Files::exists(file))
        return;
    try {
        m_info = PropertyList::parse(Files::contents(file));
    } catch (const FileError& error) {
        // Without its sentence: the texts are found through the bundle.
        Log::error("[Bundle] Unreadable ", file, ": ", error.systemError);
    } catch (const AppError& error) {
        Log::error("[Bundle] Damaged ", file, ": ", error);
    }
}

std::optional<Bundle> Bundle::ofProgram(const QString& path)
{
    // Drops the program's name, and below that also "Linux": "/a/X/Contents/Linux/tool" leads to
    // "/a/X/Contents". A folder that merely looks like a bundle has no identifier and is turned
    // down.
    const auto folder = path.section('/', 0, -2);
    if (!folder.endsWith(QLatin1String("/Contents/Linux")))
        return std::nullopt;
    const Bundle bundle(folder.section('/', 0, -2));
    return bundle.identifier().isEmpty() ? std::nullopt : std::optional(bundle);
}

QString Bundle::identifier() const { return setting("CFBundleIdentifier").value_or(QString()); }

QString Bundle::name() const { return setting("CFBundleName").value_or(QString()); }

QString Bundle::program() const
{
    return m_path + "/Linux/" + setting("CFBundleExecutable").value_or(QString());
}

std::optional<Value> Bundle::info(const QString& key) const
{
    const auto* entry = m_info.find(key);
    return entry ? std::optional(*entry) : std::nullopt;
}

std::optional<QString> Bundle::setting(const QString& key) const
{
    // An empty text counts as missing, so callers need to handle just one case.
    const auto text = m_info[key].text();
    return text && !text->isEmpty() ? text : std::nullopt;
}

std::optional<QString> Bundle::resource(const QString& name) const
{
    const auto path = m_path + "/Resources/" + name;
    return !m_path.isEmpty() && Files::exists(path) ? std::optional(path) : std::nullopt;
}

QString Bundle::helperPrograms() const { return m_path + "/Library/LaunchServices"; }

QList<Bundle> Bundle::plugIns() const
{
    const auto folder = m_path + "/PlugIns";
    QList<Bundle> bundles;
    if (!Files::isFolder(folder))
        return bundles;
    for (const auto& name : Files::list(folder)) {
        if (name.endsWith(QLatin1String(".appex")))
            bundles.append(Bundle(folder + '/' + name + "/Contents"));
    }
    return bundles;
}

QString Bundle::preferredLanguage()
{
    // Settled once per process, by the first language alone: "zh-Hans-CN" gives "zh", and an empty
    // list gives "en".
    static const bool isChinese
        = QLocale::system().uiLanguages().value(0).startsWith(QLatin1String("zh"));
    return isChinese ? "zh" : "en";
}
