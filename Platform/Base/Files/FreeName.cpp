/*
 * Finds free names by counting up from 2. uniqueDestinationPath() asks the disk and an optional
 * reservation, plannedDestinations() feeds it its own earlier results, and
 * generateUniqueFileName() compares only with a given set. A name is free only at the moment of
 * the look, so whatever is made there must fail when something exists; makeAtFreePath() relies on
 * that to choose again.
 */
#include "Platform/Base/Files/FreeName.h"

#include "Platform/Base/Files/Extension.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/HiddenFlag.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Log.h"

#include <cerrno>
#include <climits>
#include <QRegularExpression>
#include <QTextBoundaryFinder>

namespace {

// Three digits at most, as in the pattern of withoutNumber(): the two must change together.
constexpr int lastNumber = 999;

/// Takes characters off the end of the name proper when it would get too long for the disk.
QString numberedName(const QString& name, int number, bool isFolder)
{
    // The dot in the folder "v1.2" starts no extension.
    auto dot = isFolder ? name.size() : extensionStart(name);
    // So much text after a dot is a sentence.
    if (pathBytes(name.mid(dot)).size() > NAME_MAX / 2)
        dot = name.size();
    const auto ending = ' ' + QString::number(number) + name.mid(dot);
    // Counted in bytes, as the disk does. For "Report.txt" and 2 the ending " 2.txt" takes 6 of
    // 255, which leaves 249 for the stem.
    const auto room = NAME_MAX - pathBytes(ending).size();
    const auto stem = name.left(dot);
    QTextBoundaryFinder end(QTextBoundaryFinder::Grapheme, stem);
    end.toEnd();
    // Goes back by whole graphemes, so that no accent or emoji is cut in two.
    while (pathBytes(stem.left(end.position())).size() > room && end.toPreviousBoundary() > 0) { }
    return stem.left(end.position()) + ending;
}

}

QString uniqueDestinationPath(const QString& wanted,
    const std::function<bool(const QString& path)>& isReserved, const QString& item)
{
    // A dangling link counts as taken: writing there would fail or follow it.
    const auto isFree = [&](const QString& path) {
        return !(isReserved && isReserved(path)) && !Files::isTaken(path);
    };
    if (isFree(wanted))
        return wanted;

    const auto name = wanted.section('/', -1);
    const auto folder = wanted.chopped(name.size());
    const bool isFolder = Files::isFolder(item.isEmpty() ? wanted : item);
    QString candidate;
    // When 2 to 999 are all taken, the last candidate is answered although it is taken, too.
    for (int number = 2; number <= lastNumber; ++number) {
        candidate = folder + numberedName(name, number, isFolder);
        if (isFree(candidate))
            break;
    }
    return candidate;
}

// Takes a number only before the end or a last extension, which the lookahead leaves in place.
// "Trip 2024.txt" keeps its four digits.
QString withoutNumber(QString name)
{
    // Never a year: see lastNumber.
    static const QRegularExpression number(R"( \d{1,3}(?=(\.[^.]*)?$))");
    return name.remove(number);
}

QString makeAtFreePath(
    const std::function<QString()>& choose, const std::function<void(const QString& path)>& make)
{
    constexpr int mostAttempts = 10;
    for (int attempt = 1;; ++attempt) {
        const auto path = choose();
        // An entry left by an earlier item of this name would hide the new one.
        leaveHiddenList(path);
        try {
            make(path);
            return path;
        } catch (const FileError& error) {
            // Only a taken path is worth another choice. The tenth such failure goes to the
            // caller, as other errors do at once.
            if (error.systemError != EEXIST || attempt == mostAttempts)
                throw;
        }
    }
}

QStringList plannedDestinations(const QStringList& sources, const QString& folder)
{
    QStringList destinations;
    QSet<QString> reserved;
    for (const auto& source : sources) {
        const auto name = source.section('/', -1, -1, QString::SectionSkipEmpty);
        const auto destination = uniqueDestinationPath(
            folder + '/' + name, [&](const QString& path) { return reserved.contains(path); });
        // Nothing is written yet, so the disk can't show this: two sources called "a.txt" become
        // "a.txt" and "a 2.txt" in an empty folder.
        reserved.insert(destination);
        destinations.append(destination);
    }
    return destinations;
}

QString generateUniqueFileName(
    const QString& baseName, const QString& extension, const QSet<QString>& existingFiles)
{
    if (!existingFiles.contains(baseName + extension))
        return baseName + extension;
    const auto numbered
        = [&](int number) { return baseName + ' ' + QString::number(number) + extension; };
    for (int number = 2; number <= lastNumber; ++number) {
        if (!existingFiles.contains(numbered(number)))
            return numbered(number);
    }
    // The file is created exclusively, so a taken name fails and overwrites nothing.
    Log::warning("[MenuActionExecutor] Too many files with same name: ", baseName);
    return numbered(lastNumber + 1);
}
