/*
 * Fills a list of menu templates from tables of rows, one group after another. Library::add sets
 * the defaults and the place, and the function of each group then changes what differs.
 * Identifiers join a prefix and the key of a row with a dot. For folders this also works
 * backwards: standardFolderOfTemplate takes the identifier apart and finds the folder in the same
 * table, so prefixes and keys there must stay in step.
 */
#include "Core/Data/FactoryTemplates.h"

namespace {

/// Collects the templates of the groups and gives each its place.
class Library {
public:
    /// A template that is shown in the context menu and ends without a message.
    MenuTemplate& add(
        MenuGroup group, const QString& identifier, const QString& title, const QString& actionType)
    {
        // Places count within a run of one group: the nine new files get 0 to 8, then the first
        // folder gets 0 again. Coming back to an earlier group would start at 0 once more and
        // repeat its places.
        if (m_templates.isEmpty() || m_templates.last().category != rawValue(group))
            m_place = 0;
        MenuTemplate factoryTemplate(title, actionType, true, m_place++);
        factoryTemplate.category = rawValue(group);
        factoryTemplate.identifier = identifier;
        factoryTemplate.notifyType = NotifyType::none;
        // The reference holds only until the next add, which may move the elements of the list.
        return m_templates.emplaceBack(factoryTemplate);
    }

    QList<MenuTemplate> templates() const { return m_templates; }

private:
    QList<MenuTemplate> m_templates;
    int m_place = 0;
};

/// An item that asks for nothing is shown for every selection and on the empty background.
void showAlways(MenuTemplate& factoryTemplate)
{
    factoryTemplate.showOnFiles = false;
    factoryTemplate.showOnFolders = false;
}

void setPicture(MenuTemplate& factoryTemplate, const QString& name)
{
    // Without a name the template keeps the icon it was constructed with.
    if (name.isEmpty())
        return;
    factoryTemplate.iconType = IconType::builtin;
    factoryTemplate.iconPath = name;
}

void addNewFiles(Library& library)
{
    struct Row {
        QString extension, title, file, picture;
    };
    static const QList<Row> rows {
        { "txt", "文本文件", "Text.txt", "txt" },
        { "md", "Markdown 文档", "Markdown.md", "md" },
        { "docx", "Word 文档", "Word.docx", "docx" },
        { "xlsx", "Excel 表格", "Excel.xlsx", "xlsx" },
        { "pptx", "PowerPoint 演示文稿", "PowerPoint.pptx", "pptx" },
        { "odt", "OpenDocument 文本", "OpenDocument.odt", "" },
        { "ods", "OpenDocument 表格", "OpenDocument.ods", "" },
        { "sh", "Shell 脚本", "Shell.sh", "sh" },
        { "py", "Python 脚本", "Python.py", "py" },
    };
    for (const auto& row : rows) {
        auto& added = library.add(
            MenuGroup::newFile, "new_file." + row.extension, row.title, ActionType::newFile);
        added.actionTarget = row.file;
        // The row has the extension without a dot, as the identifier needs it: "txt" gives
        // "new_file.txt" there and ".txt" here.
        added.fileExtension = '.' + row.extension;
        setPicture(added, row.picture);
        showAlways(added);
    }
}

// One folder for all groups that lead to folders. The key is the part of the identifier after the
// dot, so changing it cuts the link from templates that already carry the old one.
struct FolderRow {
    QString key, title;
    StandardFolder folder;
    /// Until the factory menus are built for a certain user.
    QString path;
    // Whether copying and moving offer the folder too. Four of the seven rows do, which makes four
    // templates in each of these two groups.
    bool isTarget = false;
};
const QList<FolderRow>& folderRows()
{
    static const QList<FolderRow> rows {
        { "home", "个人文件夹", StandardFolder::Home, "~" },
        { "desktop", "桌面", StandardFolder::Desktop, "~/Desktop", true },
        { "documents", "文稿", StandardFolder::Documents, "~/Documents", true },
        { "downloads", "下载", StandardFolder::Downloads, "~/Downloads", true },
        { "pictures", "图片", StandardFolder::Pictures, "~/Pictures", true },
        { "music", "音乐", StandardFolder::Music, "~/Music" },
        { "videos", "视频", StandardFolder::Videos, "~/Videos" },
    };
    return rows;
}

void addFolders(Library& library)
{
    for (const auto& row : folderRows()) {
        // The prefix has to equal ActionType::openFolder, with which standardFolderOfTemplate
        // compares it. Otherwise these templates would no longer follow the user's folders.
        auto& added = library.add(
            MenuGroup::folders, "open_folder." + row.key, row.title, ActionType::openFolder);
        added.targetPath = row.path;
        added.showInStatusBar = true;
        setPicture(added, "Folder");
        showAlways(added);
    }
}

void addTargets(Library& library, MenuGroup group, const QString& actionType)
{
    for (const auto& row : folderRows()) {
        if (!row.isTarget)
            continue;
        // Here the action type itself is the prefix, so one function serves both groups and their
        // identifiers stay apart. The title is the group's title followed directly by the
        // folder's.
        auto& added = library.add(
            group, actionType + '.' + row.key, storedTitle(group) + row.title, actionType);
        added.targetPath = row.path;
        added.notifyType = NotifyType::notification;
        setPicture(added, "Folder");
    }
}

void addBuiltinOperations(Library& library)
{
    enum class Shown { OnSelection, Always };
    struct Row {
        QString operation, title, iconType, icon;
        Shown shown;
        QString notifyType;
    };
    static const QList<Row> rows {
        { BuiltinOperation::copyPath, "复制路径", IconType::builtin, "CopyPath", Shown::OnSelection,
            NotifyType::notification },
        { BuiltinOperation::copyFilename, "复制文件名", IconType::sfSymbol, "doc.on.clipboard",
            Shown::OnSelection, NotifyType::notification },
        { BuiltinOperation::cutFile, "剪切", IconType::builtin, "CutFile", Shown::OnSelection,
            NotifyType::notification },
        { BuiltinOperation::newFolder, "新建文件夹", IconType::builtin, "NewFolder", Shown::Always,
            NotifyType::none },
        { BuiltinOperation::pasteImageAsPng, "粘贴图片为 PNG", IconType::sfSymbol, "photo",
            Shown::Always, NotifyType::none },
        { BuiltinOperation::toggleHidden, "隐藏或取消隐藏", IconType::sfSymbol, "eye.slash",
            Shown::OnSelection, NotifyType::notification },
        { BuiltinOperation::totalSize, "计算总大小", IconType::sfSymbol, "externaldrive",
            Shown::OnSelection, NotifyType::none },
        { BuiltinOperation::deletePermanently, "永久删除", IconType::sfSymbol, "trash",
            Shown::OnSelection, NotifyType::none },
    };
    for (const auto& row : rows) {
        auto& added = library.add(
            MenuGroup::builtinActions, "builtin." + row.operation, row.title, ActionType::builtin);
        added.actionTarget = row.operation;
        // Set directly rather than with setPicture, which knows builtin pictures only: some of
        // these rows name symbols.
        added.iconType = row.iconType;
        added.iconPath = row.icon;
        added.notifyType = row.notifyType;
        // Among these operations only permanent deletion asks first.
        added.requireConfirm = row.operation == BuiltinOperation::deletePermanently;
        if (row.shown == Shown::Always)
            showAlways(added);
    }
}

void addApplications(Library& library)
{
    struct Row {
        QString key, title, picture;
        QString openType = OpenType::appName;
        /// Empty: the title.
        QString target = {};
        // Fields are filled in order, so a row that sets this one must also give the two before
        // it. Mousepad passes an empty target just to get here, and its title is used.
        bool opensFolders = true;
    };
    static const QList<Row> rows {
        { "terminal", "终端", "Terminal", OpenType::service, "New Terminal at Folder" },
        { "vscode", "Visual Studio Code", "VSCode" },
        { "vscodium", "VSCodium", "VSCode" },
        { "sublime_text", "Sublime Text", "Sublime3" },
        // The name that several desktops give their editor.
        { "text_editor", "文本编辑器", "", OpenType::appName, "Text Editor", false },
        { "kate", "Kate", "" },
        { "mousepad", "Mousepad", "", OpenType::appName, "", false },
        { "emacs", "Emacs", "Emacs", OpenType::bundleId, "emacs" },
        { "gvim", "GVim", "" },
        { "typora", "Typora", "Typora" },
        { "intellij_idea", "IntelliJ IDEA", "IntelliJIDEA" },
        { "pycharm", "PyCharm", "PyCharm" },
        { "webstorm", "WebStorm", "WebStorm" },
        { "clion", "CLion", "CLion" },
        { "android_studio", "Android Studio", "AndroidStudio" },
    };
    for (const auto& row : rows) {
        auto& added = library.add(
            MenuGroup::openWith, "open_with." + row.key, row.title, ActionType::openWith);
        added.openType = row.openType;
        // Kate has no target of its own and is opened by its title, "Kate"; the terminal row gives
        // "New Terminal at Folder" instead.
        added.actionTarget = row.target.isEmpty() ? row.title : row.target;
        added.showOnFolders = row.opensFolders;
        setPicture(added, row.picture);
        // This must come after showOnFolders is set from the row: the terminal row leaves
        // opensFolders at true, which would switch the folders on again.
        if (row.openType == OpenType::service)
            showAlways(added);
    }
}

void addScripts(Library& library)
{
    struct Row {
        QString key, title, picture, script;
        // Becomes primaryMenu, by which FactoryMenus decides what to place: the first two scripts
        // get items in the factory menus, the other two stay in the library.
        bool isCommon;
        QString notifyType;
    };
    // The command calls it a failure when there is a folder among the files, and waits for ever for
    // the end of a pipe. A link whose file is missing is still named.
    const auto checksums = QStringLiteral(
        R"(find -L "$@" -maxdepth 0 \( -type f -o -type l \) -exec sha256sum {} +)");
    // `wc` leaves out the last line when no break ends it, as with many editors. The answer 1 means
    // that all files are empty.
    const auto lines = QStringLiteral(R"(grep -ac -d skip -D skip "" -- "$@" || [ $? = 1 ])");
    // Built on the first call only, with the two commands above copied in. The scripts take the
    // files as "$@", quoted so that names with spaces stay whole. For chmod and grep, "--" ends
    // the options, so that a file named "-x" isn't read as one.
    static const QList<Row> rows {
        { "make_executable", "加可执行权限", "MakeExecutable", R"(chmod +x -- "$@")", true,
            NotifyType::notification },
        { "sha256", "计算 SHA-256 校验值", "RunScript", checksums, true, NotifyType::resultDialog },
        { "count_lines", "统计文本行数", "RunScript", lines, false, NotifyType::resultDialog },
        { "local_address", "显示本机 IP 地址", "RunScript", "ip -brief address show scope global",
            false, NotifyType::resultDialog },
    };
    for (const auto& row : rows) {
        auto& added = library.add(
            MenuGroup::customScripts, "script." + row.key, row.title, ActionType::script);
        added.scriptType = "bash";
        added.scriptContent = row.script;
        added.primaryMenu = row.isCommon;
        added.notifyType = row.notifyType;
        // Set before the special case below, which also switches files off.
        added.showOnFolders = false;
        setPicture(added, row.picture);
        // It needs no file.
        if (row.key == "local_address") {
            // Its command doesn't use "$@", so it makes sense without a selection, and in the
            // status bar as well.
            showAlways(added);
            added.showInStatusBar = true;
        }
    }
}

}

// Each group is added in a single run, as the places need it. Copying and moving are two runs of
// the same function, each with places from 0 to 3.
QList<MenuTemplate> factoryTemplates()
{
    Library library;
    addNewFiles(library);
    addFolders(library);
    addTargets(library, MenuGroup::copyTo, ActionType::copyTo);
    addTargets(library, MenuGroup::moveTo, ActionType::moveTo);
    addBuiltinOperations(library);
    addApplications(library);
    addScripts(library);
    return library.templates();
}

// Answers nothing for templates that don't lead to a standard folder;
// FactoryMenus::updateStandardFolders passes over those and leaves their paths alone. For example,
// "open_folder.music" splits into "open_folder" and "music", and the row with that key gives
// StandardFolder::Music.
std::optional<StandardFolder> standardFolderOfTemplate(const QString& identifier)
{
    const auto group = identifier.section('.', 0, 0);
    // The key alone isn't enough: a template of another group whose key happened to be "music"
    // would have its target path overwritten.
    if (group != ActionType::openFolder && group != ActionType::copyTo
        && group != ActionType::moveTo)
        return std::nullopt;
    for (const auto& row : folderRows()) {
        // Takes everything after the first dot, so an identifier with further parts, such as
        // "open_folder.home.old", matches no row.
        if (row.key == identifier.section('.', 1))
            return row.folder;
    }
    return std::nullopt;
}
