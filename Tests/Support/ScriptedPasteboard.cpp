/*
 * Keeps the clipboard as one snapshot in memory. Whatever sets it ends in change(), which replaces
 * the snapshot as a whole, so nothing of the earlier contents remains beside the new ones.
 */
#include "Tests/Support/ScriptedPasteboard.h"

#include <algorithm>
#include <QUrl>

void ScriptedPasteboard::setByAnotherProgram(const QList<Content>& contents)
{
    change({ contents, std::nullopt }, false);
}

std::optional<QStringList> ScriptedPasteboard::types() const
{
    QStringList types;
    for (const auto& content : m_data.contents)
        types.append(content.type);
    // An image can only come from restore(), as the other ways to set the clipboard leave it out.
    if (m_data.image)
        types.append("application/x-qt-image");
    return types;
}

std::optional<QString> ScriptedPasteboard::text() const
{
    // Without a text/plain entry there is no text at all, while an empty entry gives an empty
    // text.
    const auto text = data("text/plain");
    return text ? std::optional(QString::fromUtf8(*text)) : std::nullopt;
}

std::optional<QByteArray> ScriptedPasteboard::data(const QString& type) const
{
    // If a type occurs twice, the first entry counts.
    const auto content = std::ranges::find(m_data.contents, type, &Content::type);
    return content == m_data.contents.end() ? std::nullopt : std::optional(content->data);
}

void ScriptedPasteboard::setText(const QString& text)
{
    change({ { { "text/plain", text.toUtf8() } }, std::nullopt }, true);
}

void ScriptedPasteboard::setContents(const QList<Content>& contents)
{
    change({ contents, std::nullopt }, true);
}

void ScriptedPasteboard::setCutFiles(const QStringList& paths)
{
    QByteArrayList lines { "cut" };
    for (const auto& path : paths)
        lines.append(QUrl::fromLocalFile(path).toEncoded());
    setContents({ { "x-special/gnome-copied-files", lines.join('\n') } });
}

Disposable ScriptedPasteboard::observeChanges(std::function<void(bool isOurs)> changed)
{
    return m_changes.subscribe(std::move(changed));
}

void ScriptedPasteboard::change(const Snapshot& data, bool isOurs)
{
    // Observers are told last, so that they find the new contents, owner and count when they ask.
    m_data = data;
    m_isOurs = isOurs;
    ++m_changeCount;
    m_changes.send(isOurs);
}
