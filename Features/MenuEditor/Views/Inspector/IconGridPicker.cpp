/*
 * Lets the user narrow a grid of named icons by typing and pick one of them. The two factories
 * supply the names and the function that turns a name into a picture, and show() opens the window
 * and reports the choice. Each change of the search text filters the categories anew and hands
 * what is left to the grid, whose selection decides whether the window can be accepted.
 */
#include "Features/MenuEditor/Views/Inspector/IconGridPicker.h"

#include "Common/Views/SearchField.h"
#include "Core/Data/SFSymbolCatalog.h"
#include "Features/MenuEditor/Views/Inspector/IconGrid.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Dialogs/SearchedList.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Look/SymbolIcon.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/WindowPlaces.h"
#include "Platform/Images/Pictures.h"

#include <QHBoxLayout>
#include <QItemSelectionModel>
#include <QLabel>
#include <QPushButton>
#include <QVBoxLayout>

// Each name is both the caption in the grid and what Pictures::icon gets, so changing one affects
// both.
const QStringList& BuiltinIcons::all()
{
    static const QStringList names { "ai", "AndroidStudio", "AppCode", "Atom", "CLion", "CopyPath",
        "CopyTo", "CotEditor", "css", "CustomScript", "CutFile", "DataGrip", "DataSpell", "docx",
        "dps", "Emacs", "et", "ExternalDrive", "FavoriteFolder", "FinderIcon", "Fleet", "Folder",
        "GoLand", "HBuilderX", "HexEdit", "HideDesktop", "Hyper", "IntelliJIDEA", "ITerm2", "js",
        "key", "LovePath", "MakeExecutable", "md", "MoveTo", "NewFile", "NewFolder", "numbers",
        "OpenWith", "Others", "pages", "PasteFile", "PhpStorm", "plist", "Plugin", "PluginItem",
        "pptx", "psd", "py", "PyCharm", "rb", "ResizeIcons", "Rider", "rtf", "RubyMine",
        "RunScript", "sh", "ShowDesktop", "SourceTree", "Sublime3", "Terminal", "txt", "Typora",
        "UltraEdit", "VSCode", "Warp", "WebStorm", "wps", "xlsx", "xml" };
    return names;
}

namespace {

/// Its name, and other words for it or a part of it in the user's language.
QString searchedText(const QString& name)
{
    auto text = name;
    // For "doc.text" this looks up "icon.doc", "icon.text" and "icon.doc.text", so that words for
    // a part find the symbol as well as words for the whole.
    for (const auto& part : name.split('.') + QStringList { name })
        text += ' ' + localized("icon." + part, Fallback {});
    return text;
}

}

// The label for an empty result is made from the grid, so m_grid must stay declared before
// m_nothingFound.
IconGridPicker::IconGridPicker(const QString& title, const QList<IconPickerCategory>& categories,
    ImageProvider imageProvider, QWidget* owner)
    : QDialog(owner)
    , m_categories(categories)
    , m_searchField(new SearchField(localized("搜索图标…")))
    , m_grid(new IconGrid(std::move(imageProvider)))
    , m_nothingFound(makeNothingFound(*m_grid))
    , m_acceptButton(new QPushButton(localized("确定")))
{
    setWindowTitle(PlainText::windowTitle(title));
    setMinimumSize(420, 300);
    resize(520, 600);
    WindowPlaces::keepSize(*this, "icons");
    sendArrowKeys(*m_searchField, *m_grid);
    m_grid->setAccessibleName(title);
    // Return presses the default button, but not while it is disabled for want of a selection.
    m_acceptButton->setDefault(true);
    auto* cancelButton = new QPushButton(localized("取消"));

    auto* buttons = new QHBoxLayout;
    buttons->setSpacing(10);
    buttons->addStretch();
    for (auto* button : { cancelButton, m_acceptButton }) {
        button->setFixedWidth(80);
        buttons->addWidget(button);
    }
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(20, 20, 20, 20);
    layout->setSpacing(10);
    layout->addWidget(m_searchField);
    layout->addWidget(m_grid);
    layout->addSpacing(10);
    layout->addLayout(buttons);

    connect(m_searchField, &QLineEdit::textChanged, this, &IconGridPicker::search);
    // This connection lasts because the grid sets its model once, in its constructor, and later
    // only refills it.
    connect(m_grid->selectionModel(), &QItemSelectionModel::selectionChanged, this,
        &IconGridPicker::updateButton);
    connect(m_acceptButton, &QPushButton::clicked, this, &QDialog::accept);
    connect(cancelButton, &QPushButton::clicked, this, &QDialog::reject);
    // Comes last, since it uses the widgets set up above. Nothing is selected yet, so the button
    // starts disabled.
    search();
}

IconGridPicker* IconGridPicker::symbolPicker(QWidget* owner)
{
    const auto& available = SFSymbolCatalog::availableSymbols();
    QStringList common;
    for (const auto& name : SFSymbolCatalog::commonSymbols()) {
        if (available.contains(name))
            common << name;
    }
    auto others = available;
    // A common symbol is left out of the second section. The grid finds its selection again by
    // name after a resize, and with the same name twice it would land on the first.
    others.removeIf([&](const QString& name) { return common.contains(name); });

    return new IconGridPicker(
        localized("选择系统符号"), { { localized("常用"), common }, { localized("全部"), others } },
        [](const QString& name) { return symbolIcon(name); }, owner);
}

IconGridPicker* IconGridPicker::builtinIconPicker(QWidget* owner)
{
    return new IconGridPicker(
        localized("选择内置图标"), { { {}, BuiltinIcons::all() } },
        [](const QString& name) { return Pictures::icon(name); }, owner);
}

// To be called once for each picker: the window deletes itself on closing, and a second call would
// connect a second callback.
void IconGridPicker::show(Completion completion)
{
    setAttribute(Qt::WA_DeleteOnClose);
    connect(this, &QDialog::finished, this, [this, completion](int result) {
        // The deletion waits for the event loop, so the grid can still be asked here. Cancelling
        // or closing the window yields no name, even if an icon is selected.
        completion(result == Accepted ? m_grid->selectedIcon() : std::nullopt);
    });
    DesktopWindows::openPanel(*this, parentWidget());
}

void IconGridPicker::search()
{
    const auto wanted = m_searchField->text().trimmed();
    QList<QStringList> sections;
    for (const auto& category : m_categories) {
        // A copy is filtered, so icons come back when the user deletes letters.
        auto fitting = category.icons;
        fitting.removeIf(
            [&](const QString& name) { return !containsWords(searchedText(name), wanted); });
        // Without empty sections in the list, an empty list means that nothing was found.
        if (!fitting.isEmpty())
            sections << fitting;
    }
    m_grid->showSections(sections);
    m_nothingFound->setVisible(sections.isEmpty());
    // Typing a search selects the first match, which can then be accepted at once. Without a
    // search text the user has to choose.
    if (!wanted.isEmpty())
        m_grid->selectFirst();
    // Needed despite the connection to the selection: refilling resets the model, which drops the
    // selection without a selectionChanged signal. The button would stay enabled when nothing is
    // found.
    updateButton();
}

void IconGridPicker::updateButton()
{
    m_acceptButton->setEnabled(m_grid->selectedIcon().has_value());
}
