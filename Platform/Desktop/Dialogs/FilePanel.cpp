#include "Platform/Desktop/Dialogs/FilePanel.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FoldersInReach.h"
#include "Platform/Base/Files/MountedVolumes.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Files/TypedPath.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Desktop/Dialogs/PanelAnswer.h"
#include "Platform/Desktop/Dialogs/RememberedFolders.h"
#include "Platform/Desktop/Look/AccessibleControls.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/WindowPlaces.h"

#include <algorithm>
#include <cerrno>
#include <optional>
#include <QAbstractItemView>
#include <QAccessible>
#include <QAction>
#include <QApplication>
#include <QComboBox>
#include <QCompleter>
#include <QDialogButtonBox>
#include <QDir>
#include <QFileDialog>
#include <QFileIconProvider>
#include <QFileSystemModel>
#include <QHeaderView>
#include <QLabel>
#include <QLayout>
#include <QLineEdit>
#include <QMessageBox>
#include <QMimeDatabase>
#include <QMouseEvent>
#include <QPushButton>
#include <QRegularExpression>
#include <QShortcut>
#include <QSplitter>
#include <QTemporaryDir>
#include <QTreeView>
#include <QUrl>
#include <QWindow>

using namespace std::chrono_literals;

namespace {

QStringList standardPlaces()
{
    QStringList places;
    for (const auto folder :
        { StandardFolder::Desktop, StandardFolder::Documents, StandardFolder::Downloads,
            StandardFolder::Pictures, StandardFolder::Music, StandardFolder::Videos })
        places.append(standardFolder(folder));
    return places;
}

/// The disks and shares of the user, without those that belong to the system.
QStringList userDisks()
{
    const QStringList homes { "/media/", "/run/media/", "/mnt/", QDir::homePath() + '/' };
    auto disks = MountedVolumes::shared().folders();
    disks.removeIf([&](const QString& disk) {
        return std::ranges::none_of(homes, [&](const auto& home) { return disk.startsWith(home); });
    });
    return disks;
}

/// Of what the user has chosen last: the next picture often lies beside it.
QString& lastFolder()
{
    static QString folder;
    return folder;
}

/// Within the panel, as the user has left the last one.
struct Arrangement {
    QList<int> panes { 150, 590 };
    int nameWidth = 310;
    int sizeWidth = 90;
};

Arrangement& lastArrangement()
{
    // For whole names, places and dates.
    static Arrangement arrangement;
    return arrangement;
}

/// Where the panel may begin, the best place first.
QStringList beginnings(const FilePanel& panel, const QWidget* owner, const QStringList& disks)
{
    // Those without an owner are asked for by plugins, which may rely on the home folder.
    if (!owner)
        return { panel.directory };
    if (panel.directory.isEmpty())
        return { lastFolder() };
    // Most folders that are missing have got another name, in the one around them.
    QStringList folders { panel.directory };
    while (folders.last() != QDir::homePath() && !disks.contains(folders.last())) {
        const auto around = QFileInfo(folders.last()).path();
        if (around == folders.last())
            return { panel.directory };
        folders.append(around);
    }
    return folders;
}

/// Tells by its name what a file is. The toolkit looks into each on the main thread, and one on a
/// dead server would halt the program.
class NameIcons : public QFileIconProvider {
public:
    QIcon icon(IconType type) const override
    {
        const auto general = QFileIconProvider::icon(type);
        return type == Folder ? QIcon::fromTheme("folder", general) : general;
    }
    QIcon icon(const QFileInfo& file) const override
    {
        if (file.isDir())
            return icon(Folder);
        const auto type
            = QMimeDatabase().mimeTypeForFile(file.fileName(), QMimeDatabase::MatchExtension);
        const auto general = QIcon::fromTheme(type.genericIconName(), icon(File));
        return QIcon::fromTheme(type.iconName(), general);
    }
    /// Its column isn't shown, but without one the toolkit forgets to show files that it has found
    /// before.
    QString type(const QFileInfo&) const override { return QStringLiteral("-"); }
};

class Window : public QFileDialog {
public:
    Window(const FilePanel& panel, QWidget* owner, const QStringList& inReach,
        const QStringList& disks)
        : QFileDialog(owner)
        , m_countsAsFile(panel.countsAsFile)
    {
        setOption(DontUseNativeDialog);
        static NameIcons icons;
        setIconProvider(&icons);
        setAcceptMode(panel.kind == FilePanel::Kind::SaveFile ? AcceptSave : AcceptOpen);
        setFileMode(modeOf(panel));
        if (panel.kind == FilePanel::Kind::ChooseFolder)
            showOnlyFolders();
        if (!panel.title.isEmpty())
            setWindowTitle(PlainText::windowTitle(panel.title));
        if (!panel.message.isEmpty())
            layout()->setMenuBar(makeMessage(panel.message));
        setAccessibleDescription(panel.message);
        // Desktops give it the letter of the button that chooses a folder. Escape cancels anyway.
        setLabelText(Reject, localized("取消"));
        arrange();
        nameChoices();
        addPlaces(standardPlaces(), inReach);
        m_disks = addPlaces(disks, inReach);
        sidebar()->installEventFilter(this);
        leaveFilesAlone();
        selectNothingInsteadOfWhatGoes();
        addHiddenFilesKeys();
        showToolkitOnlyWhatAnswers();
        auto folders = beginnings(panel, owner, disks);
        folders.removeIf([&](const QString& folder) { return !inReach.contains(folder); });
        setDirectory(folders.value(0, QDir::homePath()));

        if (panel.kind != FilePanel::Kind::ChooseFolder)
            m_patterns = namePatterns(panel.allowedTypes);
        if (!m_patterns.isEmpty()) {
            // Other spellings are allowed, but tell people nothing.
            setOption(HideNameFilterDetails);
            setNameFilter(
                "*." + panel.allowedTypes.join(" *.") + " (" + m_patterns.join(u' ') + ')');
        }
        if (!panel.selectedPath.isEmpty()
            && inReach.contains(QFileInfo(panel.selectedPath).path())) {
            selectFile(panel.selectedPath);
            fileViews().first()->setCurrentIndex(model()->index(panel.selectedPath));
        }
        if (panel.kind == FilePanel::Kind::SaveFile) {
            setDefaultSuffix(panel.allowedTypes.value(0));
            // A name may hold a date or a title, but no folders.
            selectFile(QString(panel.nameFieldValue).replace('/', '-'));
            if (!panel.nameFieldLabel.isEmpty())
                setLabelText(FileName, PlainText::buttonTitle(panel.nameFieldLabel));
        }
        if (panel.kind == FilePanel::Kind::ChooseFolder && panel.allowsMultiple) {
            for (auto* view : fileViews())
                view->setSelectionMode(QAbstractItemView::ExtendedSelection);
        }
        connect(this, &QFileDialog::directoryEntered, this, &Window::takeFolder);
        connect(model(), &QFileSystemModel::rootPathChanged, this, [this](const QString& path) {
            // It names something in the folder before.
            if (acceptMode() == AcceptOpen)
                nameField()->setText({});
            // The toolkit forgets to look again after the list of disks, which is no folder.
            if (fileMode() == Directory)
                acceptButton()->setEnabled(!path.isEmpty());
        });
    }

    const QStringList& chosenPaths() const { return m_chosen; }

protected:
    /// What is typed replaces the proposed name, but not its ending.
    void showEvent(QShowEvent* event) override
    {
        QFileDialog::showEvent(event);
        if (acceptMode() == AcceptSave)
            nameField()->setSelection(0, withoutEnding(nameField()->text()).size());
    }

    /// The list shows only what is allowed, but any name can be typed.
    void accept() override
    {
        // What answered a moment ago is only slow. What didn't may have come back.
        const auto longestLook = m_silentPlace.isEmpty() ? 5s : 1s;
        m_silentPlace.clear();
        if (!answers(typedText(), longestLook))
            return refuseSilent(m_silentPlace);
        auto paths = pathsInQuestion();
        if (paths.isEmpty())
            return;
        if (acceptMode() == AcceptSave) {
            completeName(paths.first());
            paths = pathsInQuestion();
            const QFileInfo file(paths.first());
            try {
                // Any path can be typed, too.
                Files::requireFolder(file.path());
            } catch (const FileError& error) {
                return refuse(error.text());
            }
            if (file.exists() && !file.isDir() && !testOption(DontConfirmOverwrite))
                return askToReplace(file.fileName());
        } else if (paths.size() == 1 && takeFolder(paths.first())) {
            return;
        } else if (const auto problem = problemWith(paths)) {
            return refuse(*problem);
        }
        const bool isWayUp = typedText() == "..";
        if ((fileMode() != Directory || isWayUp) && QFileInfo(paths.first()).isDir()) {
            if (selectedRows().isEmpty())
                nameField()->setText({});
            return setDirectory(paths.first());
        }
        m_chosen = paths;
        QDialog::accept();
    }

    /// A click beside the names that complete the typed one only closes them, but is meant for what
    /// lies there.
    bool eventFilter(QObject* watched, QEvent* event) override
    {
        if (watched == sidebar() && event->type() == QEvent::KeyPress)
            takeKeysToPlace(static_cast<QKeyEvent*>(event)->key());
        auto* names = qobject_cast<QWidget*>(watched);
        if (names && event->type() == QEvent::MouseButtonPress) {
            const auto& click = *static_cast<QMouseEvent*>(event);
            if (click.button() == Qt::LeftButton
                && !names->rect().contains(click.position().toPoint())) {
                // The toolkit would pass it on once more under Wayland, and forget that it may
                // begin a double click. It resets this whenever the names appear.
                names->setAttribute(Qt::WA_NoMouseReplay);
                names->hide();
                clickAt(click.globalPosition(), click.timestamp());
                return true;
            }
        }
        return QFileDialog::eventFilter(watched, event);
    }

    void done(int result) override
    {
        // The names that complete the typed one may still be shown: a screen reader passes Return
        // on to the dialog. Closing after the dialog they take the keys from the window behind it.
        if (auto* names = QApplication::activePopupWidget())
            names->close();
        // The toolkit remembers the places for all its programs, but disks come and go.
        auto places = sidebarUrls();
        places.removeIf([this](const QUrl& place) { return m_disks.contains(place); });
        setSidebarUrls(places);
        if (result == Accepted) {
            const auto chosen = chosenPaths().value(0);
            // Beside the home folder lie those of other people, beside a disk other disks.
            const bool isAlone = chosen == QDir::homePath() || userDisks().contains(chosen);
            lastFolder() = isAlone ? chosen : QFileInfo(chosen).path();
        }
        // Before it has been shown, nothing in it has its place.
        if (isVisible())
            lastArrangement() = { findChild<QSplitter*>()->sizes(),
                columns().sectionSize(NameColumn), columns().sectionSize(SizeColumn) };
        // The next panel looks at the folder that was set last, whose disk may be silent by then.
        setDirectory(QDir::homePath());
        QFileDialog::done(result);
    }

private:
    void clickAt(const QPointF& place, quint64 time)
    {
        if (QApplication::topLevelAt(place.toPoint()) != this)
            return;
        // The name of a selected row comes into the field only when that has lost the keys.
        auto* clicked = QApplication::widgetAt(place.toPoint());
        while (clicked && !(clicked->focusPolicy() & Qt::ClickFocus))
            clicked = clicked->parentWidget();
        if (clicked)
            clicked->setFocus(Qt::MouseFocusReason);
        // Through the window, as one from the mouse: it may be the first of a double click.
        for (const auto type : { QEvent::MouseButtonPress, QEvent::MouseButtonRelease }) {
            const auto held = type == QEvent::MouseButtonPress ? Qt::LeftButton : Qt::NoButton;
            QMouseEvent event(
                type, mapFromGlobal(place), place, Qt::LeftButton, held, Qt::NoModifier);
            event.setTimestamp(time);
            QCoreApplication::sendEvent(windowHandle(), &event);
        }
    }

    QModelIndexList selectedRows() const
    {
        return fileViews().first()->selectionModel()->selectedRows();
    }

    /// The toolkit writes one itself. Assistive technology puts in any text, and that doesn't count
    /// as typed.
    bool isNameOfSelection(const QString& text) const
    {
        return std::ranges::all_of(selectedRows(), [&](const QModelIndex& row) {
            const auto name = row.data().toString();
            const bool isLeftOut = fileMode() != Directory && model()->isDir(row);
            return isLeftOut || text == name || text.contains('"' + name + '"');
        });
    }

    /// What is selected or else typed, whichever came last: typing ends the selection. The toolkit
    /// reads names in its own ways.
    QStringList pathsInQuestion()
    {
        QStringList paths;
        for (const auto& row : selectedRows())
            paths.append(model()->filePath(row));
        // Without a name the folder that is shown is meant.
        const auto typed = typedText();
        if (paths.isEmpty() && (fileMode() == Directory || !typed.isEmpty())) {
            for (const auto& name : typedNames(typed))
                paths.append(pathOf(name));
        }
        const auto isFolder = [](const QString& path) { return QFileInfo(path).isDir(); };
        if (fileMode() == ExistingFiles && !std::ranges::all_of(paths, isFolder))
            paths.removeIf(isFolder);
        return paths;
    }

    QString pathOf(const QString& typed) const
    {
        const auto path = typedPath(typed);
        return QDir::cleanPath(path.startsWith('/') ? path : model()->rootPath() + '/' + path);
    }

    QStringList typedNames(const QString& typed)
    {
        const auto isThere
            = [&](const QString& name) { return answers(name) && QFileInfo::exists(pathOf(name)); };
        if (acceptMode() != AcceptOpen || isThere(typed))
            return { typed };
        // What was copied from elsewhere often has a space behind it.
        const auto name = typed.trimmed();
        if (isThere(name))
            return { name };
        const auto quoted = quotedNames(name);
        return !quoted.isEmpty() && std::ranges::all_of(quoted, isThere) ? quoted
                                                                         : QStringList { typed };
    }

    /// Several names are typed as "this" "and that", and a path may have been copied with its
    /// marks.
    QStringList quotedNames(const QString& typed) const
    {
        if (typed.size() < 3 || !typed.startsWith('"') || !typed.endsWith('"'))
            return {};
        const auto names = typed.sliced(1, typed.size() - 2).split(R"(" ")");
        const bool canBeSeveral
            = fileViews().first()->selectionMode() == QAbstractItemView::ExtendedSelection;
        return names.size() == 1 || canBeSeveral ? names : QStringList();
    }

    /// The toolkit would tell of missing files itself, and ask before it replaces one, but wait for
    /// the answer within the panel, which may be closed meanwhile.
    std::optional<QString> problemWith(const QStringList& paths) const
    {
        for (const auto& path : paths) {
            const QFileInfo file(path);
            if (fileMode() == Directory ? !file.isDir() : !file.exists()) {
                return tr(fileMode() == Directory
                        ? "%1\nDirectory not found.\nPlease verify the correct directory name was "
                          "given."
                        : "%1\nFile not found.\nPlease verify the correct file name was given.")
                    .arg(file.fileName());
            }
            if (!m_patterns.isEmpty() && file.isFile() && !QDir::match(m_patterns, file.fileName()))
                return localized("不能选择这种类型的文件。");
        }
        return std::nullopt;
    }

    void askToReplace(const QString& name)
    {
        auto* question
            = makeMessageBox(tr("%1 already exists.\nDo you want to replace it?").arg(name));
        question->setStandardButtons(QMessageBox::Yes | QMessageBox::No);
        question->setDefaultButton(QMessageBox::No);
        connect(question, &QMessageBox::finished, this, [this](int button) {
            if (button != QMessageBox::Yes)
                return;
            setOption(DontConfirmOverwrite);
            accept();
            setOption(DontConfirmOverwrite, false);
        });
        question->open();
    }

    bool takeFolder(const QString& folder)
    {
        if (!m_countsAsFile)
            return false;
        // Whatever the toolkit has seen there may have come from memory.
        const auto isFile = answerWithin(5s, [folder, countsAsFile = m_countsAsFile] {
            return QFileInfo(folder).isDir() && countsAsFile(folder);
        });
        if (isFile == false)
            return false;
        if (isFile) {
            m_chosen = { folder };
            QDialog::accept();
        } else {
            refuseSilent(folder);
        }
        return true;
    }

    /// The "2" of "Report 1.2" is none where all names end in "pdf", but "tar.gz" is one.
    QString withoutEnding(const QString& name) const
    {
        if (!m_patterns.isEmpty() && !QDir::match(m_patterns, name))
            return name;
        auto ending = QMimeDatabase().suffixForFileName(name);
        if (ending.isEmpty())
            ending = QFileInfo(name).suffix();
        return ending.isEmpty() ? name : name.chopped(ending.size() + 1);
    }

    /// `selectFile` passes over a name that is being typed.
    void completeName(const QString& path)
    {
        const QFileInfo file(path);
        if (m_patterns.isEmpty() || file.isDir() || QDir::match(m_patterns, file.fileName()))
            return;
        nameField()->setText(typedPath(typedText()) + '.' + defaultSuffix());
    }

    void showOnlyFolders()
    {
        setOption(ShowDirsOnly);
        setWindowTitle(localized("选择文件夹"));
        for (const auto* name : { "fileTypeLabel", "fileTypeCombo" }) {
            if (auto* choiceOfTypes = findChild<QWidget*>(QLatin1String(name)))
                choiceOfTypes->hide();
        }
    }

    QPushButton* acceptButton() const
    {
        return findChild<QDialogButtonBox*>()->button(
            acceptMode() == AcceptSave ? QDialogButtonBox::Save : QDialogButtonBox::Open);
    }

    QFileSystemModel* model() const { return findChild<QFileSystemModel*>(); }

    QAbstractItemView* sidebar() const
    {
        return findChild<QAbstractItemView*>(QStringLiteral("sidebar"));
    }

    QLineEdit* nameField() const { return findChild<QLineEdit*>("fileNameEdit"); }

    QString typedText() const { return PlainText::onOneLine(nameField()->text()); }

    /// The list and the table, of which one is shown.
    QList<QAbstractItemView*> fileViews() const
    {
        return { findChild<QAbstractItemView*>(QStringLiteral("listView")),
            findChild<QAbstractItemView*>(QStringLiteral("treeView")) };
    }

    enum Column { NameColumn, SizeColumn, TypeColumn };

    QHeaderView& columns() const
    {
        return *findChild<QTreeView*>(QStringLiteral("treeView"))->header();
    }

    void arrange()
    {
        const auto& last = lastArrangement();
        resize(760, 480);
        WindowPlaces::keepSize(*this, "files");
        findChild<QSplitter*>()->setSizes(last.panes);
        columns().hideSection(TypeColumn);
        columns().resizeSection(NameColumn, last.nameWidth);
        columns().resizeSection(SizeColumn, last.sizeWidth);
        columns().setStretchLastSection(true);
    }

    /// The toolkit's captions belong to nothing.
    void nameChoices()
    {
        for (const auto* name : { "lookIn", "fileType" }) {
            auto* caption = findChild<QLabel*>(QLatin1String(name) + "Label");
            caption->setBuddy(findChild<QComboBox*>(QLatin1String(name) + "Combo"));
        }
    }

    /// Beside the computer, the home folder and what the user has added. Answers what is new there.
    QList<QUrl> addPlaces(const QStringList& paths, const QStringList& inReach)
    {
        auto places = sidebarUrls();
        const auto known = places.size();
        for (const auto& path : paths) {
            const auto place = QUrl::fromLocalFile(path);
            if (inReach.contains(path) && !places.contains(place))
                places.append(place);
        }
        setSidebarUrls(places);
        return places.mid(known);
    }

    /// The toolkit selects the place that the arrow keys have reached, but forgets that they are
    /// there: they would begin at the first one again and never come beyond it.
    void takeKeysToPlace(int key)
    {
        // A click on the same place shall still lead there.
        if (key != Qt::Key_Up && key != Qt::Key_Down)
            return;
        auto* places = sidebar()->selectionModel();
        // It would go there once more.
        const QSignalBlocker blocker(places);
        if (places->hasSelection())
            places->setCurrentIndex(
                places->selectedIndexes().first(), QItemSelectionModel::NoUpdate);
    }

    /// People only want to choose here. The toolkit would delete whole folders for good, and a slip
    /// of the mouse would move a file into the folder beside it.
    void leaveFilesAlone()
    {
        if (auto* command = findChild<QAction*>(QStringLiteral("qt_delete_action")))
            command->setVisible(false);
        for (auto* shortcut : findChildren<QShortcut*>()) {
            if (shortcut->key() == QKeySequence(QKeySequence::Delete))
                shortcut->setEnabled(false);
        }
        for (auto* view : fileViews())
            view->setDragDropMode(QAbstractItemView::DragOnly);
    }

    /// When another program removes or renames what is selected, the lists would select the next
    /// item. They find nothing to replace once the selection itself has heard of it.
    void selectNothingInsteadOfWhatGoes()
    {
        const auto* signal = SIGNAL(rowsAboutToBeRemoved(QModelIndex, int, int));
        const auto* slot = SLOT(rowsAboutToBeRemoved(QModelIndex, int, int));
        for (auto* view : fileViews()) {
            disconnect(model(), signal, view, slot);
            connect(model(), signal, view, slot);
        }
    }

    /// Those of the file managers. The toolkit has the command only in the menu of a right click.
    void addHiddenFilesKeys()
    {
        if (auto* command = findChild<QAction*>(QStringLiteral("qt_show_hidden_action"))) {
            command->setShortcut(QKeySequence("Ctrl+H"));
            addAction(command);
        }
    }

    /// With each letter the toolkit looks at the typed path on the main thread, and one on a dead
    /// server would halt the program.
    void showToolkitOnlyWhatAnswers()
    {
        auto* name = nameField();
        name->disconnect(SIGNAL(textChanged(QString)), this);
        name->completer()->popup()->installEventFilter(this);
        connect(name, &QLineEdit::textChanged, this, [this](const QString& text) {
            if (nameField()->isModified() || !isNameOfSelection(text))
                fileViews().first()->clearSelection();
            // It also looks at what stands between quotation marks, and for any path in the folder
            // that is shown.
            const auto names = text.split('"') << QString();
            // Only a button that saves becomes another one while a whole path grows. For the others
            // a slow share isn't asked for each letter.
            const bool wasWholePath = std::exchange(m_isWholePath, typedPath(text).startsWith('/'));
            if (!(wasWholePath && m_isWholePath && acceptMode() == AcceptOpen)
                && std::ranges::all_of(names, [this](const auto& name) { return answers(name); }))
                QMetaObject::invokeMethod(this, "_q_updateOkButton");
            // It knows neither hidden names nor those with quotation marks.
            if (!text.isEmpty())
                acceptButton()->setEnabled(true);
            else
                // It would propose everything in a folder that has just been opened.
                completeNothing();
        });
        connect(name, &QLineEdit::textEdited, this,
            [this, name, completer = name->completer()](const QString& text) {
                // A click ends a word that is being composed. Its proposals would catch the rest of
                // the click on the button.
                const auto isShown
                    = QGuiApplication::mouseButtons() == Qt::NoButton && answers(text);
                if (isShown)
                    return name->setCompleter(completer);
                completer->popup()->hide();
                completeNothing();
            });
    }

    void completeNothing()
    {
        auto* completer = nameField()->completer();
        nameField()->setCompleter(nullptr);
        // Keys that were pressed while names were shown may still come to those, which pass them
        // on, and crash without a field.
        if (completer)
            completer->setWidget(nameField());
    }

    bool answers(const QString& typed, std::chrono::milliseconds longestLook = 1s)
    {
        const auto path = pathOf(typed);
        if (!m_silentPlace.isEmpty() && (path + '/').startsWith(m_silentPlace + '/'))
            return false;
        // That a share exists the system knows without asking it.
        if (answerWithin(longestLook, [path] { return QFileInfo(path).isDir(); }))
            return true;
        // Most of all the whole server, or the next letter would wait again.
        QStringList places { path };
        while (places.first() != "/")
            places.prepend(QFileInfo(places.first()).path());
        const auto inReach = foldersInReach(places);
        places.removeIf([&](const QString& place) { return inReach.contains(place); });
        m_silentPlace = places.value(0, path);
        return false;
    }

    void refuseSilent(const QString& place)
    {
        refuse(FileError::fromSystem(FileError::Access::Reading, ETIMEDOUT, place).text());
    }

    void refuse(const QString& reason) { makeMessageBox(reason)->open(); }

    QMessageBox* makeMessageBox(const QString& text)
    {
        auto* message
            = new QMessageBox(QMessageBox::Warning, windowTitle(), text, QMessageBox::Ok, this);
        message->setTextFormat(Qt::PlainText);
        message->setAttribute(Qt::WA_DeleteOnClose);
        return message;
    }

    static FileMode modeOf(const FilePanel& panel)
    {
        switch (panel.kind) {
        case FilePanel::Kind::OpenFile: return panel.allowsMultiple ? ExistingFiles : ExistingFile;
        case FilePanel::Kind::ChooseFolder: return Directory;
        case FilePanel::Kind::SaveFile: return AnyFile;
        }
        Q_UNREACHABLE();
    }

    static QWidget* makeMessage(const QString& text)
    {
        auto* message = new QLabel;
        message->setProperty(accessibleRoleProperty, QAccessible::Paragraph);
        message->setAccessibleName(text);
        message->setText(PlainText::wrapping(text));
        message->setTextFormat(Qt::PlainText);
        message->setWordWrap(true);
        message->setContentsMargins(12, 12, 12, 0);
        return message;
    }

    QList<QUrl> m_disks;
    QStringList m_patterns;
    bool m_isWholePath = false;
    const std::function<bool(const QString& folder)> m_countsAsFile;
    QStringList m_chosen;
    /// The last one that didn't answer.
    QString m_silentPlace;
};

/// The toolkit goes on reading the folders that were shown or typed, and the destructor waits for
/// that. When a share in there is gone, the window stays, or the whole program would wait.
void deleteWhenRead(Window* window)
{
    window->setParent(nullptr);
    auto* model = window->findChild<QFileSystemModel*>();
    // It reads one after the other, and this new one last.
    const QTemporaryDir last;
    QObject::connect(model, &QFileSystemModel::directoryLoaded, window,
        [window, path = last.path()](const QString& folder) {
            if (folder == path)
                window->deleteLater();
        });
    model->fetchMore(model->index(last.path()));
}

class WindowPresenter : public FilePanelPresenter {
public:
    void present(const FilePanel& panel, QWidget* owner, FilePanel::Completion completion) override
    {
        const auto disks = userDisks();
        const auto inReach = foldersInReach(beginnings(panel, owner, disks)
            + QStringList { QFileInfo(panel.selectedPath).path() } + standardPlaces() + disks
            + RememberedFolders::paths());
        const RememberedFolders remembered(inReach);
        auto* window = new Window(panel, owner, inReach, disks);
        remembered.outlive(*window);
        QObject::connect(window, &QDialog::finished, window, [window, completion](int result) {
            const auto paths = result == QDialog::Accepted ? window->chosenPaths() : QStringList();
            deleteWhenRead(window);
            completion(paths);
        });
        DesktopWindows::openPanel(*window, owner);
    }
};

}

QStringList FilePanel::choose() const
{
    return waitForPanel<FilePanel, QStringList>(*this, &FilePanel::choose);
}

void FilePanel::choose(QWidget* owner, Completion completion) const
{
    FilePanelPresenter::shared().present(*this, owner, std::move(completion));
}

QStringList namePatterns(const QStringList& extensions)
{
    QStringList patterns;
    for (const auto& extension : extensions) {
        const auto type = QMimeDatabase().mimeTypeForFile(
            QStringLiteral("x.") + extension, QMimeDatabase::MatchExtension);
        patterns << QStringLiteral("*.") + extension;
        if (!type.isDefault())
            patterns << type.globPatterns();
    }
    // Counts as a zip, but is packed in ways that most programs can't read.
    if (!extensions.contains("zipx"))
        patterns.removeAll("*.zipx");
    patterns.removeDuplicates();
    return patterns;
}

QStringList plainExtensions(QStringList extensions)
{
    static const QRegularExpression beginning(QStringLiteral("^\\*?\\."));
    extensions.replaceInStrings(beginning, {});
    extensions.removeAll(QString());
    return extensions.contains("*") ? QStringList() : extensions;
}

FilePanelPresenter& FilePanelPresenter::real()
{
    static auto* presenter = new WindowPresenter;
    return *presenter;
}
