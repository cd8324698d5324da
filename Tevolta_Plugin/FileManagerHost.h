#pragma once

#include "Core/Data/MenuContext.h"

#include <functional>
#include <QSet>
#include <QStringList>

/// The file manager as the extension sees it: which folders it gets menus for, and what is open
/// and selected there while a request is served.
class FileManagerHost {
public:
    /// The folders that have a menu, each with all below it except other volumes.
    void setDirectoryURLs(const QSet<QString>& folders);
    QStringList directoryURLs() const;
    std::function<void()> directoryURLsDidChange;

    /// Runs the request with this target folder and selection, given as addresses; those of folders
    /// end with a slash. A text may hold many of them, one a line, and what lies in the target
    /// folder may be there with its name alone. Not when the folder has no menu, nor when one of
    /// them is no local file: an action would then work on the rest of the selection only.
    void serve(
        const QString& folder, const QStringList& selection, const std::function<void()>& request);

    /// What the request being served is about.
    MenuContext fromFinderSelection() const { return m_context; }

private:
    bool isMonitored(const QString& folder) const;

    QSet<QString> m_directoryURLs;
    MenuContext m_context;
};
