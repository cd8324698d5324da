/*
 * Turns the AT-SPI numbers that describe an element into a role name, a value and a choice of
 * siblings. Names come from one table, which roleOf corrects with a state bit. The questions about
 * kinds go by the number instead, since one name covers several kinds: a plain and a checkable
 * menu entry are both "AXMenuItem". valueOf asks them in a fixed order to choose between state
 * bits, a number and text. Facts and answers are handed in, so nothing here waits for the other
 * program.
 */
#include "Platform/Desktop/Windows/ElementKinds.h"

#include <algorithm>
#include <atspi/atspi-constants.h>
#include <QMap>

namespace {

using Facts = WindowElements::Facts;

// Written by name for reading, then turned round for lookup by number. It is built once, at first
// use, also when several threads ask at the same time. A number listed in two groups would keep
// the later name.
const QMap<quint32, QString>& roles()
{
    static const auto roles = [] {
        const std::pair<const char*, QList<quint32>> groups[] {
            { "AXWindow",
                { ATSPI_ROLE_FRAME, ATSPI_ROLE_WINDOW, ATSPI_ROLE_DIALOG, ATSPI_ROLE_ALERT,
                    ATSPI_ROLE_FILE_CHOOSER } },
            { "AXButton", { ATSPI_ROLE_PUSH_BUTTON } },
            { "AXCheckBox", { ATSPI_ROLE_CHECK_BOX, ATSPI_ROLE_TOGGLE_BUTTON } },
            { "AXRadioButton", { ATSPI_ROLE_RADIO_BUTTON, ATSPI_ROLE_PAGE_TAB } },
            { "AXTabGroup", { ATSPI_ROLE_PAGE_TAB_LIST } },
            { "AXPopUpButton", { ATSPI_ROLE_COMBO_BOX } },
            { "AXTextField", { ATSPI_ROLE_TEXT, ATSPI_ROLE_ENTRY, ATSPI_ROLE_PASSWORD_TEXT } },
            { "AXTextArea", { ATSPI_ROLE_TERMINAL } },
            { "AXStaticText", { ATSPI_ROLE_LABEL, ATSPI_ROLE_PARAGRAPH, ATSPI_ROLE_STATIC } },
            { "AXSlider", { ATSPI_ROLE_SLIDER } },
            { "AXIncrementor", { ATSPI_ROLE_SPIN_BUTTON } },
            { "AXScrollBar", { ATSPI_ROLE_SCROLL_BAR } },
            { "AXProgressIndicator", { ATSPI_ROLE_PROGRESS_BAR } },
            { "AXMenuBar", { ATSPI_ROLE_MENU_BAR } },
            { "AXMenu", { ATSPI_ROLE_MENU, ATSPI_ROLE_POPUP_MENU } },
            { "AXMenuItem",
                { ATSPI_ROLE_MENU_ITEM, ATSPI_ROLE_CHECK_MENU_ITEM, ATSPI_ROLE_RADIO_MENU_ITEM } },
            { "AXList", { ATSPI_ROLE_LIST, ATSPI_ROLE_LIST_BOX } },
            { "AXTable", { ATSPI_ROLE_TABLE } },
            { "AXOutline", { ATSPI_ROLE_TREE, ATSPI_ROLE_TREE_TABLE } },
            { "AXRow", { ATSPI_ROLE_LIST_ITEM, ATSPI_ROLE_TABLE_ROW, ATSPI_ROLE_TREE_ITEM } },
            { "AXCell", { ATSPI_ROLE_TABLE_CELL } },
            { "AXScrollArea", { ATSPI_ROLE_SCROLL_PANE } },
            { "AXSplitGroup", { ATSPI_ROLE_SPLIT_PANE } },
            { "AXToolbar", { ATSPI_ROLE_TOOL_BAR } },
            { "AXImage", { ATSPI_ROLE_IMAGE, ATSPI_ROLE_ICON } },
            { "AXLink", { ATSPI_ROLE_LINK } },
            { "AXHeading", { ATSPI_ROLE_HEADING } },
            { "AXWebArea", { ATSPI_ROLE_DOCUMENT_WEB, ATSPI_ROLE_DOCUMENT_FRAME } },
            { "AXGroup",
                { ATSPI_ROLE_PANEL, ATSPI_ROLE_FILLER, ATSPI_ROLE_SECTION, ATSPI_ROLE_GROUPING,
                    ATSPI_ROLE_FORM, ATSPI_ROLE_LAYERED_PANE, ATSPI_ROLE_VIEWPORT } },
        };
        QMap<quint32, QString> names;
        for (const auto& [name, numbers] : groups) {
            for (const auto number : numbers)
                names.insert(number, name);
        }
        return names;
    }();
    return roles;
}

// A state is the number of a bit: for state 3, a facts.state of 8 gives 8 >> 3 & 1 = 1.
bool has(const Facts& facts, int state) { return facts.state >> state & 1; }

bool isOneOf(quint32 role, std::initializer_list<quint32> roles)
{
    return std::ranges::find(roles, role) != roles.end();
}

}

QString ElementKinds::roleOf(const Facts& facts)
{
    const auto role = roles().value(facts.roleNumber, "AXUnknown");
    // An ATSPI_ROLE_ENTRY with ATSPI_STATE_MULTI_LINE becomes "AXTextArea", like a terminal.
    return role == "AXTextField" && has(facts, ATSPI_STATE_MULTI_LINE) ? "AXTextArea" : role;
}

bool ElementKinds::isText(quint32 role)
{
    return isOneOf(role,
        { ATSPI_ROLE_TEXT, ATSPI_ROLE_ENTRY, ATSPI_ROLE_PASSWORD_TEXT, ATSPI_ROLE_LABEL,
            ATSPI_ROLE_TABLE_CELL, ATSPI_ROLE_PARAGRAPH, ATSPI_ROLE_STATIC, ATSPI_ROLE_TERMINAL });
}

bool ElementKinds::isNumber(quint32 role)
{
    return isOneOf(role,
        { ATSPI_ROLE_SLIDER, ATSPI_ROLE_SPIN_BUTTON, ATSPI_ROLE_SCROLL_BAR,
            ATSPI_ROLE_PROGRESS_BAR });
}

bool ElementKinds::isCheckable(quint32 role)
{
    return isOneOf(role,
        { ATSPI_ROLE_CHECK_BOX, ATSPI_ROLE_TOGGLE_BUTTON, ATSPI_ROLE_RADIO_BUTTON,
            ATSPI_ROLE_CHECK_MENU_ITEM, ATSPI_ROLE_RADIO_MENU_ITEM });
}

bool ElementKinds::isCoveredTab(const Facts& facts)
{
    return facts.roleNumber == ATSPI_ROLE_PAGE_TAB && !has(facts, ATSPI_STATE_SELECTED);
}

QList<Facts> ElementKinds::withoutHidden(QList<Facts> siblings)
{
    const auto isPage = [](bool isShown) {
        return [isShown](const Facts& facts) {
            return facts.roleNumber == ATSPI_ROLE_SCROLL_PANE
                && has(facts, ATSPI_STATE_SHOWING) == isShown;
        };
    };
    // Hidden pages go only if one is showing beside them; when none is, this step keeps them all.
    // It can't be left to the next step, which keeps a page that is marked visible though not
    // showing.
    if (std::ranges::any_of(siblings, isPage(true)))
        siblings.removeIf(isPage(false));
    // An element without any state bit stays, since nothing says that it is hidden. For the others
    // one of the two bits is enough.
    siblings.removeIf([](const Facts& facts) {
        const auto role = roleOf(facts);
        return facts.state != 0 && !has(facts, ATSPI_STATE_VISIBLE)
            && !has(facts, ATSPI_STATE_SHOWING) && role != "AXMenu" && role != "AXMenuItem";
    });
    return siblings;
}

Value ElementKinds::valueOf(const Facts& facts, const std::optional<QVariant>& answer)
{
    // First, as the answer plays no part here: a pressed toggle button gives 1 without one. Tabs
    // are called "AXRadioButton" too, but aren't checkable by number, so they go on to the text
    // below.
    if (isCheckable(facts.roleNumber))
        return has(facts, ATSPI_STATE_CHECKED) || has(facts, ATSPI_STATE_PRESSED) ? 1 : 0;
    // No answer gives an empty value rather than 0, which would look like a real position.
    if (isNumber(facts.roleNumber))
        return answer ? Value(answer->toDouble()) : Value();
    // Labels of some programs have no text but their name.
    if (facts.roleNumber == ATSPI_ROLE_LABEL && answer.value_or(QVariant()).toString().isEmpty())
        return facts.title;
    return answer ? Value(answer->toString()) : Value();
}
