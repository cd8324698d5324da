#include "Core/Actions/FileTemplateManager.h"

#include "Core/Data/AppPaths.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/DiskWait.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FreeName.h"
#include "Platform/Base/Files/InsideFolder.h"
#include "Platform/Base/Files/LeftToItsComputer.h"
#include "Platform/Base/Files/PortableName.h"
#include "Platform/Base/Files/Trash.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Background.h"

#include <algorithm>
#include <cerrno>
#include <QCollator>
#include <QDir>
#include <QMap>
#include <sys/stat.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

/// What a link leads to may lie on a share that doesn't answer. Then it passes for a file. Throws
/// when the folder itself lies there.
QFileInfoList filesAndLinks(const QString& folder)
{
    constexpr auto longestLook = 500ms;
    const auto look
        = [folder] { return QDir(folder).entryInfoList(QDir::Files | QDir::Hidden, QDir::Name); };
    if (const auto files = answerWithin(longestLook, look))
        return *files;
    const auto lookAtNames = [folder] {
        return Outcome<QFileInfoList>::of([&] {
            QFileInfoList files;
            for (const auto& name : Files::list(folder)) {
                using Type = FileAttributes::Type;
                const auto path = folder + '/' + name;
                const auto type = Files::requiredAttributes(path).type;
                if (type == Type::File || type == Type::Link)
                    files.append(QFileInfo(path));
            }
            return files;
        });
    };
    const auto files = answerWithin(longestLook, lookAtNames);
    if (!files)
        throw FileError::fromSystem(FileError::Access::Reading, ETIMEDOUT, folder);
    return files->value();
}

/// Unfinished copies, and what editors keep beside a file.
bool isPassedOver(const QString& name)
{
    return name.startsWith(".copy-") || name.startsWith(".~") || isLeftToItsComputer(name);
}

/// As file managers sort them: "Week 2" comes before "Week 10".
QFileInfoList templateFiles(const QString& folder)
{
    auto files = filesAndLinks(folder);
    files.removeIf([](const QFileInfo& file) { return isPassedOver(file.fileName()); });
    QCollator order;
    order.setNumericMode(true);
    order.setCaseSensitivity(Qt::CaseInsensitive);
    std::ranges::stable_sort(files, order, &QFileInfo::fileName);
    return files;
}

/// Offices open their own templates as a new document without a name, so a file made from one would
/// stay as it is, whatever is written there. Answers the ending of documents; empty for other
/// files.
QString documentEnding(const QString& file)
{
    static const QMap<QString, QString> endings { { "ott", ".odt" }, { "ots", ".ods" },
        { "otp", ".odp" }, { "otg", ".odg" }, { "dotx", ".docx" }, { "xltx", ".xlsx" },
        { "potx", ".pptx" }, { "dotm", ".docm" }, { "xltm", ".xlsm" }, { "potm", ".pptm" } };
    // Graphs and translations have the same endings, but are text.
    static const QMap<QString, QString> endingsOfOldOffices { { "dot", ".doc" }, { "xlt", ".xls" },
        { "pot", ".ppt" } };
    const auto ending = QFileInfo(file).suffix().toLower();
    const auto old = endingsOfOldOffices.value(ending);
    return !old.isEmpty() && Files::contents(file).startsWith("\xd0\xcf\x11\xe0")
        ? old
        : endings.value(ending);
}

bool isSameFile(const QString& file, const QString& other)
{
    return QFileInfo(file).size() == QFileInfo(other).size()
        && Files::contents(file) == Files::contents(other);
}

}

FileTemplateManager& FileTemplateManager::shared()
{
    static auto* manager = new FileTemplateManager;
    return *manager;
}

QStringList FileTemplateManager::getAllTemplates() const
{
    const auto own = templateFiles(AppPaths::templatesDirectory());
    const auto isReplaced = [&](const QFileInfo& file) {
        return std::ranges::any_of(
            own, [&](const QFileInfo& other) { return other.fileName() == file.fileName(); });
    };

    QStringList paths;
    if (const auto builtin = Bundle::main().resource("Templates")) {
        for (const auto& file : templateFiles(*builtin)) {
            if (!isReplaced(file))
                paths.append(file.filePath());
        }
    }
    for (const auto& file : own)
        paths.append(file.filePath());
    return paths;
}

QString FileTemplateManager::addTemplate(
    const QString& source, const std::optional<QString>& displayName, const CopyStep& step)
{
    // Backups call it by the same name then.
    const auto name = portableName(QFileInfo(displayName.value_or(source)).fileName());
    // A copy of a named pipe is one, too, and nothing can be made from it.
    if (isPassedOver(name) || (Files::exists(source) && !QFileInfo(source).isFile())) {
        throw AppError(
            "FileTemplateManager", 1, localized("「%@」不是普通文件，不能用作模板。", name));
    }
    if (const auto ending = documentEnding(source); !ending.isEmpty()) {
        throw AppError("FileTemplateManager", 3,
            localized(
                "「%@」是办公软件的模板，用它新建的文件也只是模板，而不是文档。请在办公软件中打开"
                "它，另存为 %@ 文件，然后导入那个文件。",
                name, ending));
    }
    // In a shared folder it may lead to a secret, which would get into every new file.
    const auto link = Files::attributes(source);
    if (link && link->type == FileAttributes::Type::Link && link->owner != 0
        && link->owner != getuid()) {
        throw AppError("FileTemplateManager", 2,
            localized("「%@」是别人创建的链接。请直接选择它指向的文件。", name));
    }
    const auto folder = AppPaths::templatesDirectory() + '/';
    QStringList taken;
    for (const auto& path : getAllTemplates()) {
        // Users may have put it there under its own name, and one has a number beside a namesake.
        const auto other = portableName(QFileInfo(path).fileName());
        if ((other == name || withoutNumber(other) == name) && isSameFile(source, path))
            return path;
        // Items name their template by that alone, so it would become another for them.
        taken.append(folder + other);
    }
    const auto path = uniqueDestinationPath(folder + name,
        [&](const QString& other) { return taken.contains(other, Qt::CaseInsensitive); });
    // When there is no room even for the folder, people read that.
    Files::makeFolder(AppPaths::templatesDirectory());
    // A link would lose its file when that moves, or at once.
    Files::copy(behindLinks(source), path, step);
    // People change theirs, also when the original came from a disc.
    Files::setPermissions(path, Files::requiredAttributes(path).permissions | S_IWUSR);
    // Users may delete the original at once.
    hurryToDisk(path);
    return path;
}

QString FileTemplateManager::deleteTemplate(const QString& path)
{
    try {
        return Trash::take(path);
    } catch (const std::exception& error) {
        Log::error("[FileTemplateManager] Failed to delete template: ", error);
        throw;
    }
}

bool FileTemplateManager::isBuiltinTemplate(const QString& path) const
{
    const auto builtin = Bundle::main().resource("Templates");
    return builtin && isInside(path, *builtin);
}
