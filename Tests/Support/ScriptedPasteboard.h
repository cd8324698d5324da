/*
 * Answers clipboard calls from memory and lets a test act as the other program. Ownership, count
 * and contents change together in one private method. Nothing here locks, so the calls belong on
 * one thread.
 */
#pragma once

#include "Platform/Base/Queues/Rx.h"
#include "Platform/Desktop/Input/Pasteboard.h"
#include "Tests/Support/Substitute.h"

/// A clipboard in memory, which other programs can change too.
class ScriptedPasteboard : public Pasteboard {
public:
    void setByAnotherProgram(const QList<Content>& contents);
    /// The other program needs too long for all that it has copied.
    bool isSlow = false;

    std::optional<QStringList> types() const override;
    std::optional<QString> text() const override;
    std::optional<QImage> image() const override { return m_data.image; }
    QList<Content> contents() const override { return m_data.contents; }
    std::optional<QByteArray> data(const QString& type) const override;
    void setText(const QString& text) override;
    void setContents(const QList<Content>& contents) override;
    void setCutFiles(const QStringList& paths) override;
    bool isOurs() const override { return m_isOurs; }
    qint64 changeCount() const override { return m_changeCount; }
    Disposable observeChanges(std::function<void(bool isOurs)> changed) override;
    // Being slow shows only here: the other getters still answer from the same data.
    std::optional<Snapshot> snapshot() const override
    {
        return isSlow ? std::nullopt : std::optional(m_data);
    }
    // Counts as a change of our own, even if the snapshot holds what another program had copied.
    // The count goes up rather than back.
    void restore(const Snapshot& snapshot) override { change(snapshot, true); }

private:
    void change(const Snapshot& data, bool isOurs);

    Snapshot m_data;
    bool m_isOurs = false;
    // Grows by one with each change, also when the same contents are set again.
    qint64 m_changeCount = 0;
    Subject<bool> m_changes;
    Substitute<Pasteboard> m_substitute { *this };
};
