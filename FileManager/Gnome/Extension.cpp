#include "FileManager/Gnome/Clicked.h"
#include "FileManager/Shared/MenuItems.h"
#include "FileManager/Shared/TakenText.h"

#include <algorithm>
#include <ranges>
#include <span>

// The menu in Nautilus, Nemo and Caja; built once for each.

namespace {

#ifdef HOST_NAUTILUS
std::string shownIcon(const std::string& icon) { return icon; }

/// Counts the selections.
unsigned s_selectionNumber = 0;

/// Nautilus may select other files while a menu is open, such as those just pasted. That menu would
/// run their entries if these had the same names. It keeps what once had a name, so there are few.
std::string filesName()
{
    constexpr unsigned names = 4;
    return std::string("Files") + char('A' + s_selectionNumber % names);
}

/// GTK 4 finds the submenus of a menu by their titles, Nautilus's own among them, and of those with
/// the same title it would always open one. The menu of the shown folder also keeps those within
/// others when it has changed. So each gets a new number, which nobody sees.
std::vector<MenuRow> shownRows(std::vector<MenuRow> rows)
{
    static unsigned submenus = 0;
    for (size_t position = 1; position < rows.size(); ++position) {
        const bool isFirstEntry = rows[position].parent == static_cast<int>(position) - 1;
        for (auto number = isFirstEntry ? ++submenus : 0; number > 0; number /= 2)
            rows[position - 1].title += number % 2 ? "\u200B" : "\u200C";
    }
    return rows;
}

ObjectPointer<GObject> objectAt(const ObjectPointer<GObject>& owner, const char* property)
{
    GObject* object = nullptr;
    if (owner)
        g_object_get(owner.get(), property, &object, nullptr);
    return ObjectPointer<GObject>(object);
}

bool hasAction(GMenuModel* menu, const std::string& name)
{
    for (int position = 0; position < g_menu_model_get_n_items(menu); ++position) {
        char* action = nullptr;
        if (g_menu_model_get_item_attribute(menu, position, "action", "s", &action)
            && taken(action).find(name) != std::string::npos)
            return true;
        const ObjectPointer<GMenuModel> section(
            g_menu_model_get_item_link(menu, position, "section"));
        if (section && hasAction(section.get(), name))
            return true;
    }
    return false;
}

/// Nautilus asks again whenever a file in the folder changes. What then has the name of an entry in
/// an open menu takes the place of that entry, and disables it for a moment: it loses clicks, and
/// the keys go to the files behind the menu. So that menu has its names for itself.
std::string namesPrefix()
{
    const ObjectPointer<GObject> application(G_OBJECT(g_object_ref(g_application_get_default())));
    auto widget = objectAt(objectAt(application, "active-window"), "focus-widget");
    while (widget && std::string_view(G_OBJECT_TYPE_NAME(widget.get())) != "GtkPopoverMenu")
        widget = objectAt(widget, "parent");
    const auto menu = objectAt(widget, "menu-model");
    return menu && hasAction(G_MENU_MODEL(menu.get()), "TevoltaA") ? "TevoltaB" : "TevoltaA";
}
#else
std::string namesPrefix() { return "Tevolta"; }

/// They cut off the end of a title that is wider than some forty letters, and titles of one kind
/// often differ there.
std::string withoutMiddle(const std::string& title)
{
    constexpr int widest = 40;
    const auto columns = [](gunichar letter) {
        return g_unichar_iszerowidth(letter) ? 0 : g_unichar_iswide(letter) ? 2 : 1;
    };
    // Up to the first letter that has no room any more.
    const auto fitting = [&](auto letters, int room) {
        return std::ranges::find_if(
            letters, [&](gunichar letter) { return (room -= columns(letter)) < 0; });
    };
    const std::unique_ptr<gunichar, decltype(&g_free)> letters(
        g_utf8_to_ucs4_fast(title.c_str(), -1, nullptr), &g_free);
    const std::span all(letters.get(), g_utf8_strlen(title.c_str(), -1));
    if (fitting(all, widest) == all.end())
        return title;
    const auto start = fitting(all, widest / 2 - 1) - all.begin();
    const auto end = fitting(all | std::views::reverse, widest / 2 - 1).base() - all.begin();
    const auto* text = title.c_str();
    return title.substr(0, g_utf8_offset_to_pointer(text, start) - text) + "…"
        + g_utf8_offset_to_pointer(text, end);
}

std::vector<MenuRow> shownRows(std::vector<MenuRow> rows)
{
    for (auto& row : rows)
        row.title = withoutMiddle(row.title);
    return rows;
}

std::string filesName() { return "Files"; }

bool isTextInMenusLight()
{
    // Its colours follow the style of the desktop.
    static auto* sample = [] {
        auto* item = gtk_menu_item_new();
        gtk_menu_shell_append(GTK_MENU_SHELL(gtk_menu_new()), item);
        return item;
    }();
    GdkRGBA text;
    gtk_style_context_get_color(gtk_widget_get_style_context(sample), GTK_STATE_FLAG_NORMAL, &text);
    return text.red + text.green + text.blue > 1.5;
}

/// They draw the black symbols as they are, and in dark menus nobody would see these.
std::string shownIcon(const std::string& icon)
{
    constexpr std::string_view blackSymbol = ".symbolic.png";
    return icon.ends_with(blackSymbol) && isTextInMenusLight()
        ? icon.substr(0, icon.size() - blackSymbol.size()) + ".white.png"
        : icon;
}
#endif

struct Host {
    using Item = HostMenuItem;
    using Menu = HostMenu;

    static inline std::string prefix;

    static Item* newItem(const MenuRow& row, size_t position, const Clicked& clicked)
    {
        // One name is one action for the whole window: with equal ones an entry of a file's menu
        // would run for the folder. Nemo and Caja ask again after the click and run the entry of
        // the same name, so it must not depend on the place in the menu.
        const bool isOfBackground = clicked.kind == Clicked::Kind::Background;
        const auto name = prefix + (isOfBackground ? "Folder" : filesName())
            + (row.isSeparator ? "Line" + std::to_string(position) : std::to_string(row.tag));
#ifdef HOST_NEMO
        if (row.isSeparator && !isOfBackground)
            return nemo_menu_item_new_separator(name.c_str());
#endif
        const auto icon = shownIcon(row.icon);
        auto* item = HOST(menu_item_new)(
            name.c_str(), row.label().c_str(), "", icon.empty() ? nullptr : icon.c_str());
        g_object_set(item, "sensitive", row.isEnabled && !row.isSeparator, nullptr);
        return item;
    }
    static constexpr auto newMenu = HOST(menu_new);
    static constexpr auto setSubmenu = HOST(menu_item_set_submenu);
    static constexpr auto append = HOST(menu_append_item);
};

GList* itemsFor(const std::shared_ptr<const Clicked>& clicked)
{
    Host::prefix = namesPrefix();
    return menuItems<Host>(shownRows(MenuService::menu(clicked->target())), clicked);
}

/// The only one, which the file manager makes at its start and keeps.
HostMenuProvider* s_provider = nullptr;

/// Nemo and Caja keep the menu of a folder until another one is opened or this is heard.
void tellOfChange() { HOST(menu_provider_emit_items_updated_signal)(s_provider); }

#ifdef HOST_NAUTILUS
/// It asks for a selection and for the folder around it, one right after the other.
std::weak_ptr<Clicked> s_lastSelection;
#else
/// They ask for the folder when a window has opened it. The window remembers it under this name.
constexpr auto shownFolder = "tevolta-shown-folder";
/// What was selected last in a window.
constexpr auto lastSelection = "tevolta-selection";

/// The menu that is open, not one that leads on from it.
GtkWidget* openMenu()
{
    auto* menu = gtk_grab_get_current();
    if (!GTK_IS_MENU(menu))
        return nullptr;
    while (auto* parent = gtk_menu_shell_get_parent_shell(GTK_MENU_SHELL(menu)))
        menu = parent;
    return menu;
}

/// The menu has closed, and the next one is for what is selected now.
void askAgain(GtkWidget* menu)
{
    g_signal_handlers_disconnect_by_func(menu, reinterpret_cast<gpointer>(askAgain), nullptr);
    tellOfChange();
}
#endif

GList* selectionItems(HostMenuProvider*, HOST_WINDOW GList* files)
{
    auto selection = Clicked::ofSelection(files);
    if (!selection)
        return nullptr;
    const auto clicked = std::make_shared<Clicked>(std::move(*selection));
#ifdef HOST_NAUTILUS
    const auto last = s_lastSelection.lock();
    // It asks for the same files again when one of them changes.
    if (!last || last->files != clicked->files)
        ++s_selectionNumber;
    s_lastSelection = clicked;
#else
    if (const auto* folder = g_object_get_data(G_OBJECT(window), shownFolder))
        clicked->shownFolder = static_cast<const char*>(folder);
    using Selection = std::shared_ptr<const Clicked>;
    const auto* last = static_cast<Selection*>(g_object_get_data(G_OBJECT(window), lastSelection));
    // They also ask when they select other files while a menu is open, such as those just pasted,
    // and Caja changes that menu. It stays the one of the files that were clicked.
    if (auto* menu = openMenu(); menu && last) {
        g_signal_connect(menu, "selection-done", G_CALLBACK(askAgain), nullptr);
        return itemsFor(*last);
    }
    g_object_set_data_full(G_OBJECT(window), lastSelection, new Selection(clicked),
        [](gpointer selection) { delete static_cast<Selection*>(selection); });
#endif
    return itemsFor(clicked);
}

GList* backgroundItems(HostMenuProvider*, HOST_WINDOW HostFileInfo* folder)
{
    if (!folder)
        return nullptr;
    const auto clicked = std::make_shared<Clicked>(Clicked::ofBackground(folder));
#ifdef HOST_NAUTILUS
    if (const auto selection = s_lastSelection.lock())
        selection->shownFolder = clicked->shownFolder;
#else
    g_object_set_data_full(
        G_OBJECT(window), shownFolder, g_strdup(clicked->shownFolder.c_str()), g_free);
#endif
    return itemsFor(clicked);
}

void initialize(GTypeInstance* provider, gpointer)
{
    s_provider = reinterpret_cast<HostMenuProvider*>(provider);
    MenuService::observeChanges(tellOfChange);
#ifndef HOST_NAUTILUS
    // Other symbols may be seen there.
    g_signal_connect(
        gtk_settings_get_default(), "notify::gtk-theme-name", G_CALLBACK(tellOfChange), nullptr);
#endif
}

void initializeInterface(gpointer interface, gpointer)
{
    auto* provider = static_cast<HostMenuProviderInterface*>(interface);
    provider->get_file_items = selectionItems;
    provider->get_background_items = backgroundItems;
}

GType s_types[1];

}

// The three functions that they look for in a library.
extern "C" {

G_MODULE_EXPORT void HOST(module_initialize)(GTypeModule* module)
{
    GTypeInfo type {};
    type.class_size = sizeof(GObjectClass);
    type.instance_size = sizeof(GObject);
    type.instance_init = initialize;
    s_types[0] = g_type_module_register_type(
        module, G_TYPE_OBJECT, "TevoltaMenuProvider", &type, GTypeFlags(0));
    const GInterfaceInfo interface {
        initializeInterface, nullptr, nullptr
    };
    g_type_module_add_interface(module, s_types[0], HOST(menu_provider_get_type)(), &interface);
    MenuService::start();
}

G_MODULE_EXPORT void HOST(module_shutdown)() { }

G_MODULE_EXPORT void HOST(module_list_types)(const GType** types, int* count)
{
    *types = s_types;
    *count = 1;
}
}
