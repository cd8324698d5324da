/*
 * Writes each dragged row as a line of text, packs the lines into a private format and reads them
 * back. A prefix tells what a line stands for, and a reader that doesn't find its own prefix
 * answers nothing. Items outside the status bar menu are bare numbers.
 */
#include "Features/MenuEditor/Views/DragPayload.h"

#include <QMimeData>
#include <QRegularExpression>

namespace {

// As plain text the rows would end up in titles and in the documents of other programs.
const auto format = QStringLiteral("application/x-net.brenlow.tevolta.pro.menu-rows");

const auto groupPrefix = QStringLiteral("group:");
const auto templatePrefix = QStringLiteral("template:");
const auto statusBarPrefix = QStringLiteral("statusbar:");

std::optional<QString> withoutPrefix(const QString& line, const QString& prefix)
{
    return line.startsWith(prefix) ? std::optional(line.mid(prefix.size())) : std::nullopt;
}

/// A number alone; `toLongLong()` would take spaces around it, too.
std::optional<qint64> number(const std::optional<QString>& text)
{
    // `\z` is the very end, while `$` would let a line break after the digits pass.
    static const QRegularExpression digits(QStringLiteral("\\A[+-]?[0-9]+\\z"));
    if (!text || !digits.match(*text).hasMatch())
        return std::nullopt;
    // The pattern sets no limit on the length: 99999999999999999999 matches but exceeds 64 bits,
    // and gives nothing.
    bool isInRange = false;
    const auto value = text->toLongLong(&isInRange);
    return isInRange ? std::optional(value) : std::nullopt;
}

}

QString DragPayload::ofGroup(MenuGroup group) { return groupPrefix + rawValue(group); }

QString DragPayload::ofTemplate(qint64 templateId)
{
    return templatePrefix + QString::number(templateId);
}

QString DragPayload::ofItem(qint64 itemId, MenuDisplayType menu)
{
    const auto id = QString::number(itemId);
    // Item 7 becomes "statusbar:7" in the one menu and "7" in the other. Read for the wrong menu,
    // the first isn't a number and the second lacks the prefix.
    return menu == MenuDisplayType::StatusBarMenu ? statusBarPrefix + id : id;
}

QMimeData* DragPayload::mimeData(const QStringList& lines)
{
    if (lines.isEmpty())
        return nullptr;
    auto* data = new QMimeData;
    data->setData(format, lines.join('\n').toUtf8());
    return data;
}

QStringList DragPayload::lines(const QMimeData& data)
{
    return data.hasFormat(format) ? QString::fromUtf8(data.data(format)).split('\n')
                                  : QStringList();
}

std::optional<MenuGroup> DragPayload::group(const QString& line)
{
    const auto name = withoutPrefix(line, groupPrefix);
    return name ? menuGroup(*name) : std::nullopt;
}

std::optional<qint64> DragPayload::templateId(const QString& line)
{
    return number(withoutPrefix(line, templatePrefix));
}

std::optional<qint64> DragPayload::itemId(const QString& line, MenuDisplayType menu)
{
    return number(
        menu == MenuDisplayType::StatusBarMenu ? withoutPrefix(line, statusBarPrefix) : line);
}
