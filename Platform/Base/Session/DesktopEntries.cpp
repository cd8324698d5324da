/*
 * Finds the desktop files of installed applications, reads them and builds the command lines that
 * start them. filesById maps ids to paths, readEntry turns the main group of a file into a
 * DesktopEntry or rejects it, and DesktopEntry::command later puts files into the stored exec
 * line. Looks at absolute program and icon paths go through answerOf, so that a dead network share
 * holds up a reader for a second and not forever.
 */
#include "Platform/Base/Session/DesktopEntries.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Session/CurrentDesktop.h"

#include <algorithm>
#include <mutex>
#include <QDirIterator>
#include <QFileInfo>
#include <QHash>
#include <QLocale>
#include <QMap>
#include <QStandardPaths>

using namespace std::chrono_literals;

namespace {

constexpr QLatin1StringView suffix(".desktop");

using Lines = QMap<QString, QString>;

/// "zh_CN.UTF-8" is looked up as zh_CN, then as zh.
QStringList userLanguages()
{
    const auto locale = QLocale::system().name();
    // A name without an underscore comes twice, which changes nothing in the lookups.
    return { locale, locale.section('_', 0, 0) };
}

enum class Languages { OfUser, All };

/// The lines of the group that describes the application itself. Most lines of a file are names in
/// other languages, so those are left out unless they are asked for.
Lines mainGroup(const QByteArray& contents, Languages languages = Languages::OfUser)
{
    // Kept as bytes, such as "[zh_CN]" and "[zh]", so that unwanted lines are dropped before they
    // are converted.
    QByteArrayList endings;
    for (const auto& language : userLanguages())
        endings.append('[' + language.toLatin1() + ']');

    Lines lines;
    bool isInside = false;
    for (qsizetype start = 0, end = 0; start < contents.size(); start = end + 1) {
        end = contents.indexOf('\n', start);
        // The last line may lack its line break; `start` then moves past the contents and the loop
        // ends.
        if (end < 0)
            end = contents.size();
        const auto line = QByteArrayView(contents).sliced(start, end - start).trimmed();
        // Another group, such as "[Desktop Action new]", ends the main one. Its own Name and Exec
        // would otherwise replace those of the application.
        if (line.startsWith('['))
            isInside = line == "[Desktop Entry]";
        const auto equals = line.indexOf('=');
        if (!isInside || equals <= 0 || line.startsWith('#'))
            continue;
        const auto key = line.first(equals).trimmed();
        const auto isKeyEnding = [&](const QByteArray& ending) { return key.endsWith(ending); };
        // A key without a bracket is the general one and stays. For zh_CN "Name[zh]" stays too,
        // while "Name[de]" is left out.
        if (languages == Languages::All || !key.endsWith(']')
            || std::ranges::any_of(endings, isKeyEnding))
            lines.insert(
                QString::fromUtf8(key), QString::fromUtf8(line.sliced(equals + 1).trimmed()));
    }
    return lines;
}

QString unescaped(const QString& value)
{
    static const QMap<QChar, QChar> escapes { { 's', ' ' }, { 'n', '\n' }, { 't', '\t' },
        { 'r', '\r' }, { '\\', '\\' } };
    QString text;
    for (int index = 0; index < value.size(); ++index) {
        // A backslash before any other character, or at the very end, stays as it is. Since the
        // escaped character is skipped, an escaped backslash followed by n gives a backslash and
        // an n, not a line break.
        const bool isEscape = value[index] == '\\' && index + 1 < value.size()
            && escapes.contains(value[index + 1]);
        text.append(isEscape ? escapes[value[++index]] : value[index]);
    }
    return text;
}

/// The value for the user's language, else the general one.
QString localizedValue(const Lines& lines, const QString& key)
{
    // The full locale comes first, so a zh_CN text wins over a zh one.
    for (const auto& language : userLanguages()) {
        const auto value = lines.constFind(key + '[' + language + ']');
        if (value != lines.constEnd())
            return unescaped(*value);
    }
    return unescaped(lines.value(key));
}

/// Splits a command line as desktops do: quotes and backslashes hold words together.
QStringList words(const QString& commandLine)
{
    QStringList words;
    QString word;
    // Null outside quotes, else the character that will close them; the other kind of quote is
    // then ordinary text.
    QChar quote;
    bool isStarted = false;
    for (int index = 0; index < commandLine.size(); ++index) {
        const auto character = commandLine[index];
        if (quote.isNull() ? character == '"' || character == '\'' : character == quote) {
            quote = quote.isNull() ? character : QChar();
            // Even a pair of quotes with nothing between makes a word, so '' passes an empty
            // argument.
            isStarted = true;
        } else if (quote != '\'' && character == '\\' && index + 1 < commandLine.size()) {
            word.append(commandLine[++index]);
            isStarted = true;
        } else if (quote.isNull() && character.isSpace()) {
            if (isStarted)
                words.append(std::exchange(word, {}));
            isStarted = false;
        } else {
            word.append(character);
            isStarted = true;
        }
    }
    if (isStarted)
        words.append(word);
    return words;
}

/// Looks at files that go on, by their paths: a share that is gone never answers.
struct SilentLooks {
    std::mutex mutex;
    // Holds only looks that gave no answer within their second. The mutex guards the table, not
    // the looks.
    QHash<QString, Answer<bool>> all;
};

SilentLooks& silentLooks()
{
    // Never destroyed: background queues may still look while the process exits.
    static auto* looks = new SilentLooks;
    return *looks;
}

/// Nothing when the disk doesn't answer. Only the first look waits for it.
std::optional<bool> answerOf(const QString& path, bool (*isFit)(const QString& path))
{
    auto& silent = silentLooks();
    {
        std::scoped_lock lock(silent.mutex);
        if (const auto look = silent.all.constFind(path); look != silent.all.cend()) {
            // Asks without waiting. While the old look is still stuck no new one is posted, so
            // repeated reads don't fill the background queue with blocked tasks.
            if (!look->wait(0ms))
                return std::nullopt;
            // The disk answers again. The late answer is dropped and the path looked at afresh,
            // since it may be outdated or belong to another `isFit`.
            silent.all.erase(look);
        }
    }
    const Answer<bool> look;
    // All is captured by value, as the task may outlive this call.
    GlobalQueue::post([path, isFit, look] { look.give(isFit(path)); });
    // Tests whether there is an answer, not what it says: false is returned here as well.
    if (const auto answer = look.wait(1s))
        return answer;
    // Locked only now, so that looks at other paths weren't held up during the wait.
    std::scoped_lock lock(silent.mutex);
    silent.all.insert(path, look);
    return std::nullopt;
}

// For icons only the arrival of an answer counts, so one whose file is missing keeps its path.
bool isFile(const QString& path) { return QFileInfo(path).isFile(); }

bool canRun(const QString& program)
{
    return !program.isEmpty() && !QStandardPaths::findExecutable(program).isEmpty();
}

std::optional<bool> isInstalled(const QString& program)
{
    // A bare name is searched for in PATH right here; only an absolute path gets the time limit.
    return program.startsWith('/') ? answerOf(program, canRun) : canRun(program);
}

QStringList applicationFolders()
{
    QStringList folders;
    // The closing slash makes idOf match whole folder names and leaves the rest of the path
    // without a leading slash.
    for (const auto& folder : dataFolders())
        folders.append(folder + "/applications/");
    return folders;
}

/// "wine-Notes.desktop" for the file Notes.desktop in the subfolder "wine".
QString idOf(const QString& path)
{
    for (const auto& folder : applicationFolders()) {
        if (path.startsWith(folder))
            return path.sliced(folder.size()).replace('/', '-');
    }
    return path.section('/', -1);
}

/// All files by id; the first folder that has an id decides.
QMap<QString, QString> filesById()
{
    QMap<QString, QString> files;
    for (const auto& folder : applicationFolders()) {
        QDirIterator entries(folder, { "*.desktop" }, QDir::Files,
            QDirIterator::Subdirectories | QDirIterator::FollowSymlinks);
        while (entries.hasNext()) {
            const auto path = entries.next();
            const auto id = path.sliced(folder.size()).replace('/', '-');
            if (!files.contains(id))
                files.insert(id, path);
        }
    }
    return files;
}

/// Such as the settings of another desktop that is installed, too.
bool isForOtherDesktops(const Lines& lines)
{
    const auto desktops = currentDesktop();
    const auto namesThisOne = [&](const char* key) {
        return std::ranges::any_of(lines.value(key).split(';', Qt::SkipEmptyParts),
            [&](const QString& name) { return desktops.contains(name); });
    };
    // On "ubuntu:GNOME", "OnlyShowIn=GNOME;Unity;" shows the entry, while "OnlyShowIn=KDE;" or
    // "NotShowIn=GNOME;" hides it.
    return (lines.contains("OnlyShowIn") && !namesThisOne("OnlyShowIn"))
        || namesThisOne("NotShowIn");
}

std::optional<DesktopEntry> readEntry(const QString& id, const QString& path)
{
    Lines lines;
    try {
        lines = mainGroup(Files::contents(path));
    } catch (const FileError&) {
        return std::nullopt;
    }

    DesktopEntry entry;
    entry.id = id;
    entry.path = path;
    entry.name = unescaped(lines.value("Name"));
    entry.localizedName = localizedValue(lines, "Name");
    // Removes the escapes of the file format only. Quotes and the backslashes of the command line
    // stay for words.
    entry.exec = unescaped(lines.value("Exec"));
    entry.folder = unescaped(lines.value("Path"));
    entry.icon = localizedValue(lines, "Icon");
    entry.categories = lines.value("Categories").split(';', Qt::SkipEmptyParts);
    entry.mimeTypes = lines.value("MimeType").split(';', Qt::SkipEmptyParts);
    entry.startupWMClass = unescaped(lines.value("StartupWMClass"));
    // Such an entry is still returned; it is for the caller to leave it out of menus.
    entry.isHiddenInMenus = lines.value("NoDisplay") == "true" || isForOtherDesktops(lines);
    entry.needsTerminal = lines.value("Terminal") == "true";
    // One that the bus starts gets all files in a message.
    entry.startsForEachFile = lines.value("DBusActivatable") != "true" && !entry.exec.contains("%F")
        && !entry.exec.contains("%U");

    // Without an Exec line the program is empty and counts as not installed, so the entry is
    // rejected below.
    const auto isProgramThere = isInstalled(words(entry.exec).value(0));
    // True only when the disk gave no answer; a program known to be missing has an answer, false.
    entry.isOutOfReach = !isProgramThere;
    // Whoever shows the picture would wait for it. It usually lies beside the program.
    if (entry.icon.startsWith('/') && (!isProgramThere || !answerOf(entry.icon, isFile)))
        entry.icon.clear();
    const auto needed = lines.value("TryExec");
    // No answer counts as installed, so applications on a silent share don't vanish from the list.
    // As filesById keeps just the first file of an id, one with Hidden=true there also removes
    // those in later folders.
    const bool isUsable = lines.value("Type", "Application") == "Application"
        && lines.value("Hidden") != "true" && isProgramThere.value_or(true)
        && (needed.isEmpty() || isInstalled(unescaped(needed)).value_or(true));
    return isUsable ? std::optional(entry) : std::nullopt;
}

}

QString DesktopEntry::shortId() const
{
    return id.endsWith(suffix) ? id.chopped(suffix.size()) : id;
}

QStringList DesktopEntry::command(const QStringList& files) const
{
    QStringList command;
    // The files not yet placed. The first code that takes files uses them all up, so later ones
    // find none.
    auto toAdd = files;
    for (const auto& word : words(exec)) {
        if (word == "%i") {
            command.append(icon.isEmpty() ? QStringList() : QStringList { "--icon", icon });
            continue;
        }
        QString text;
        bool takesFiles = false;
        for (int index = 0; index < word.size(); ++index) {
            // A percent sign at the end of a word has no code after it and stays as text.
            if (word[index] != '%' || index + 1 == word.size()) {
                text.append(word[index]);
                continue;
            }
            const auto code = word[++index];
            if (code == '%')
                text.append(code);
            else if (code == 'c')
                text.append(localizedName);
            else if (code == 'k')
                text.append(path);
            else if (QStringView(u"fFuU").contains(code)) {
                takesFiles = true;
                // The first file joins the word and the others follow as words of their own:
                // "--open=%f" with a and b gives "--open=a" and "b".
                text.append(toAdd.isEmpty() ? QString() : toAdd.takeFirst());
            }
        }
        // A code that stands for nothing leaves no word.
        if (!text.isEmpty() || word.isEmpty())
            command.append(text);
        if (takesFiles)
            command.append(std::exchange(toAdd, {}));
    }
    // A command line without a code for files gets them at its end.
    return command + toAdd;
}

QList<DesktopEntry> DesktopEntries::all()
{
    QList<DesktopEntry> applications;
    const auto files = filesById();
    // The map is sorted by key, so the applications come in the order of their ids.
    for (auto file = files.begin(); file != files.end(); ++file) {
        if (const auto entry = readEntry(file.key(), file.value()))
            applications.append(*entry);
    }
    return applications;
}

std::optional<DesktopEntry> DesktopEntries::withId(const QString& id)
{
    // Accepts both the short id and the one with its ending.
    const auto fullId = id.endsWith(suffix) ? id : id + suffix;
    const auto path = filesById().value(fullId);
    return path.isEmpty() ? std::nullopt : readEntry(fullId, path);
}

std::optional<DesktopEntry> DesktopEntries::read(const QString& path)
{
    return readEntry(idOf(path), path);
}

QStringList DesktopEntries::translatedNames(const DesktopEntry& entry)
{
    QStringList names;
    try {
        // Read anew, since readEntry keeps only the user's languages.
        const auto lines = mainGroup(Files::contents(entry.path), Languages::All);
        for (auto line = lines.cbegin(); line != lines.cend(); ++line) {
            // The bracket leaves out the general Name, and the match at the start leaves out keys
            // such as "GenericName[de]".
            if (line.key().startsWith("Name["))
                names.append(unescaped(*line));
        }
    } catch (const FileError&) {
        // It has just been removed.
    }
    return names;
}
