#pragma once

#include <optional>
#include <QString>

/// What the Edit menu asks for.
enum class EditCommand { Undo, Redo, Cut, Copy, Paste, Delete, SelectAll };

/// Set on text fields of which each change is one of the target around them. That takes back all of
/// them in their order, whichever field has the keys.
inline constexpr auto outerHistoryProperty = "outerHistory";

/// A widget or view controller that carries out commands of the Edit menu.
class EditCommandTarget {
public:
    struct State {
        bool isEnabled = true;
        /// Replaces the menu's own, as in "Undo Rename".
        std::optional<QString> title = {};
    };

    virtual ~EditCommandTarget() = default;

    /// Nothing for a command that it doesn't know; the next target is asked then.
    virtual std::optional<State> editCommandState(EditCommand) const { return std::nullopt; }
    virtual void performEditCommand(EditCommand) { }
};
