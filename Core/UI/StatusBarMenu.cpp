/*
 * Turns a plugin's list of descriptions into a Menu, with a default for whatever an entry leaves
 * out, and calls itself for nested entries. Each action holds its own copies of the callback and
 * the identifier, so the menu doesn't depend on the arguments staying alive.
 */
#include "Core/UI/StatusBarMenu.h"

#include "Platform/Base/Values/Flag.h"
#include "Platform/Base/Values/WrittenText.h"
#include "Platform/Desktop/Look/SystemColor.h"
#include "Platform/Images/Symbols.h"

#include <QGuiApplication>

namespace {

constexpr int iconSize = 16;

std::optional<QImage> symbolImage(const Value& icon)
{
    // "sf:star" asks for the symbol "star". Text without the prefix, no text, or a symbol that
    // yields a null image leaves the entry without a picture.
    const auto name = icon.text().value_or(QString());
    if (!name.startsWith("sf:"))
        return std::nullopt;
    const auto image
        = Symbols::image(name.mid(3), iconSize, SystemColor(SystemColor::Label).color(),
            Symbols::Weight::Regular, qApp->devicePixelRatio());
    return image.isNull() ? std::nullopt : std::optional(image);
}

}

Menu statusBarMenu(
    const Value::List& entries, const std::function<void(const QString& identifier)>& chosen)
{
    Menu menu;
    for (const auto& description : entries) {
        // A separator ignores everything else in its description.
        if (flagOf(description["separator"]).value_or(false)) {
            menu.entries.append({ .kind = MenuEntry::Kind::Separator });
            continue;
        }
        const auto title = writtenText(description["title"]).value_or(QString());
        const auto identifier = writtenText(description["id"]).value_or(title);
        MenuEntry entry {
            .title = title,
            .image = symbolImage(description["icon"]),
            .enabled = flagOf(description["enabled"]).value_or(true),
            .action = [chosen, identifier](const MenuEntry&) { chosen(identifier); },
            .isChecked = flagOf(description["checked"]).value_or(false),
        };
        // An empty list leaves an ordinary entry. Nested entries report to the same callback,
        // which gets the identifier without the path to it.
        const auto children = description["children"].list().value_or(Value::List());
        if (!children.isEmpty()) {
            entry.kind = MenuEntry::Kind::Submenu;
            entry.submenu = std::make_shared<Menu>(statusBarMenu(children, chosen));
        }
        menu.entries.append(entry);
    }
    return menu;
}
