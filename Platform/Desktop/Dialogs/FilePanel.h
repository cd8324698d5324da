#pragma once

#include "Platform/Base/Service.h"

#include <functional>
#include <QString>
#include <QStringList>

class QWidget;

/// Lets the user pick files, folders or the place of a new file. Empty texts leave the panel's own.
struct FilePanel {
    enum class Kind { OpenFile, ChooseFolder, SaveFile };
    using Completion = std::function<void(const QStringList& paths)>;

    Kind kind = Kind::OpenFile;
    QString title = {};
    /// Stands above the list.
    QString message = {};
    /// Where the panel begins. Without it, one that has an owner begins where the last one ended,
    /// any other in the home folder.
    QString directory = {};
    /// Chosen from the start, in its own folder. For opening.
    QString selectedPath = {};
    /// File-name extensions without dot; none lets every file through. An extension stands for
    /// its type, so jpg admits photo.jpeg.
    QStringList allowedTypes = {};
    bool allowsMultiple = false;
    /// When saving.
    QString nameFieldLabel = {};
    QString nameFieldValue = {};
    /// Can this folder be chosen like a file?
    std::function<bool(const QString& folder)> countsAsFile = {};

    /// Shows it and answers the chosen paths, none when cancelled. On the main thread other tasks
    /// go on meanwhile; another thread waits without blocking any window.
    QStringList choose() const;
    /// The same without waiting. Only the owner is blocked meanwhile; the answer is dropped when
    /// the owner goes. Main thread only.
    void choose(QWidget* owner, Completion completion) const;
};

/// Every name pattern of the types that the extensions stand for.
QStringList namePatterns(const QStringList& extensions);

/// Extensions for a panel, none for all files: people also write ".jpg", "*.jpg" and "*".
QStringList plainExtensions(QStringList extensions);

/// Shows file panels. A test chooses in its place.
class FilePanelPresenter : public Service<FilePanelPresenter> {
public:
    /// Calls back on the main thread, exactly once unless the owner goes before.
    virtual void present(const FilePanel& panel, QWidget* owner, FilePanel::Completion completion)
        = 0;
    static FilePanelPresenter& real();
};
