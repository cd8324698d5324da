/*
 * Answers Qt's questions about drawing, sizes, metrics and pictures, and leaves to Fusion, the
 * base style underneath, what it has no answer for. In the drawing switches a case that returns
 * has replaced Fusion's work, while one that breaks goes on to the QProxyStyle call at the end.
 * Part rectangles and sizes mostly start from Fusion's and are then adjusted, so a change to an
 * inset in one method has to be matched in the other. Nothing is remembered between calls: the
 * option, the widget and the current focus decide.
 */
#include "Platform/Desktop/Look/ApplicationStyle.h"

#include "Platform/Desktop/Look/ControlShapes.h"
#include "Platform/Desktop/Look/SymbolIcon.h"
#include "Platform/Images/Pictures.h"

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QApplication>
#include <QPainter>
#include <QStyleOption>

namespace {

/// Buttons, fields and boxes share one height, so that a row of them looks even. Small ones carry
/// a small font.
int controlHeight(const QWidget* widget)
{
    // Qt reports a pixel size of -1 for a font that was set in points, so such a widget gets the
    // full height, as does no widget at all. A font of 11 pixels gives 24, one of 12 gives 28.
    return widget && widget->font().pixelSize() > 0 && widget->font().pixelSize() < 12 ? 24 : 28;
}

/// Of several lists with a selection, only the one that Return and Delete are for shows it in
/// colour.
bool isLeftByKeys(const QWidget* widget)
{
    const auto* view = qobject_cast<const QAbstractItemView*>(widget);
    // A list that can't take the focus doesn't count as left, nor does one whose child has it,
    // such as the editor of a name. If nothing in the application has the focus, isAncestorOf gets
    // null and returns false, so the selection turns calm then, too.
    return view && view->focusPolicy() != Qt::NoFocus && !view->hasFocus()
        && !view->isAncestorOf(QApplication::focusWidget())
        && !view->property(searchedListProperty).toBool();
}

/// Between the outline of a field and its text, beyond what Fusion leaves.
constexpr auto textInset = 4;

}

ApplicationStyle::ApplicationStyle()
    : QProxyStyle(QStringLiteral("Fusion"))
{
}

void ApplicationStyle::drawPrimitive(PrimitiveElement element, const QStyleOption* option,
    QPainter* painter, const QWidget* widget) const
{
    switch (element) {
    case PE_PanelButtonCommand: return drawPushButton(*option, *painter);
    case PE_IndicatorCheckBox:
    case PE_IndicatorItemViewItemCheck: return drawCheckBox(*option, *painter);
    case PE_IndicatorRadioButton: return drawRadioButton(*option, *painter);
    case PE_IndicatorArrowUp:
    case PE_IndicatorArrowDown:
    case PE_IndicatorArrowLeft:
    case PE_IndicatorArrowRight: return drawArrow(element, *option, *painter);
    case PE_IndicatorBranch: return drawBranch(*option, *painter);
    case PE_PanelItemViewItem:
    // The ground of a row and that of an item in it come as two elements. Both need the same
    // choice of colour, or one selection would show two shades.
    case PE_PanelItemViewRow: return drawRowGround(element, *option, *painter, widget);
    case PE_IndicatorHeaderArrow: return drawSortMark(*option, *painter, widget);
    case PE_FrameGroupBox:
    case PE_FrameTabWidget: return drawGroupFrame(*option, *painter, widget);
    case PE_PanelLineEdit:
        // A field without a frame has a line width of 0 and gets neither ground nor outline here.
        // The line edit inside a spin box is such a one: the control around it draws the field.
        if (const auto* frame = qstyleoption_cast<const QStyleOptionFrame*>(option);
            frame && frame->lineWidth > 0)
            drawField(*option, *painter);
        return;
    case PE_FrameLineEdit: return drawField(*option, *painter);
    case PE_PanelMenu:
        // Fusion's ground has to come first, as it would cover the frame.
        QProxyStyle::drawPrimitive(element, option, painter, widget);
        return drawMenuFrame(*option, *painter);
    case PE_Frame: return drawFrame(*option, *painter, widget);
    case PE_PanelTipLabel:
        painter->fillRect(option->rect, option->palette.toolTipBase());
        return drawMenuFrame(*option, *painter);
    // Returning without drawing leaves out the line that Fusion puts along a tab bar.
    case PE_FrameTabBarBase: return;
    case PE_FrameFocusRect:
        if (const auto* view = qobject_cast<const QAbstractItemView*>(widget)) {
            // Selected rows show where the keys go by their colour.
            const auto row = view->currentIndex();
            // The attribute is set once the focus was moved in the window by a key. The current
            // row can then be an unselected one, for example after moving on with Ctrl and an
            // arrow key, and only there is a frame needed.
            if (view->window()->testAttribute(Qt::WA_KeyboardFocusChange)
                && !view->selectionModel()->isSelected(row)) {
                // With its picture: a frame around the name alone looks like a field to rename it.
                auto frame = *option;
                // The rectangle counts in the coordinates of the viewport, which is what a
                // delegate paints on. The caller's option is const, hence the copy.
                frame.rect = view->visualRect(row);
                drawLabelFocus(frame, *painter);
            }
            // Leaves also when no frame was drawn; otherwise Fusion would add its own around the
            // name.
            return;
        }
        if (widget
            && (widget->inherits("QCheckBox") || widget->inherits("QRadioButton")
                || widget->inherits("QLabel"))) {
            // Without a text it would cover the frame in the mark.
            const auto* button = qobject_cast<const QAbstractButton*>(widget);
            // A label is no button, so the cast gives null and it gets its frame. A check box or
            // radio button gets it only with a text.
            if (!button || !button->text().isEmpty())
                drawLabelFocus(*option, *painter);
            return;
        }
        break;
    default: break;
    }
    QProxyStyle::drawPrimitive(element, option, painter, widget);
}

void ApplicationStyle::drawRowGround(PrimitiveElement element, const QStyleOption& option,
    QPainter& painter, const QWidget* widget) const
{
    const auto* item = qstyleoption_cast<const QStyleOptionViewItem*>(&option);
    // Other widgets, and lists that have the keys, keep the palette's own highlight.
    if (!item || !isLeftByKeys(widget))
        return QProxyStyle::drawPrimitive(element, &option, &painter, widget);
    auto calm = *item;
    // Set without a colour group, it holds for active, inactive and disabled alike, so it doesn't
    // matter which of them Fusion picks for the state of the row.
    calm.palette.setColor(QPalette::Highlight, SystemColor(SystemColor::CalmSelection).color());
    QProxyStyle::drawPrimitive(element, &calm, &painter, widget);
}

void ApplicationStyle::drawControl(ControlElement element, const QStyleOption* option,
    QPainter* painter, const QWidget* widget) const
{
    switch (element) {
    case CE_PushButtonBevel:
        // Fusion draws a flat one only while it is pressed, so nobody saw that it has the keys.
        if (const auto* button = qstyleoption_cast<const QStyleOptionButton*>(option);
            button && button->features & QStyleOptionButton::Flat)
            return drawPushButton(*option, *painter);
        // Other buttons come back from Fusion as PE_PanelButtonCommand and reach drawPushButton
        // that way.
        break;
    case CE_PushButtonLabel: return drawPushButtonLabel(*option, *painter, widget);
    case CE_ToolBar: return drawToolBar(*option, *painter);
    case CE_MenuBarEmptyArea: painter->fillRect(option->rect, option->palette.window()); return;
    case CE_MenuBarItem: return drawMenuBarItem(*option, *painter, widget);
    case CE_MenuItem: return drawMenuItem(*option, *painter, widget);
    case CE_TabBarTabShape: return drawTab(*option, *painter);
    case CE_HeaderSection: return drawHeaderSection(*option, *painter);
    case CE_HeaderLabel: return drawHeaderLabel(*option, *painter, widget);
    case CE_HeaderEmptyArea: painter->fillRect(option->rect, option->palette.window()); return;
    case CE_ProgressBarGroove: return drawProgressGroove(*option, *painter);
    case CE_ProgressBarContents:
        // On false the contents are left to Fusion.
        if (drawProgress(*option, *painter))
            return;
        break;
    default: break;
    }
    QProxyStyle::drawControl(element, option, painter, widget);
}

void ApplicationStyle::drawComplexControl(ComplexControl control, const QStyleOptionComplex* option,
    QPainter* painter, const QWidget* widget) const
{
    switch (control) {
    case CC_ToolButton: return drawToolButton(*option, *painter, widget);
    case CC_ComboBox: return drawComboBox(*option, *painter, widget);
    case CC_SpinBox: return drawSpinBox(*option, *painter, widget);
    case CC_Slider: return drawSlider(*option, *painter, widget);
    case CC_ScrollBar: return drawScrollBar(*option, *painter, widget);
    // A group box is laid out by Fusion but comes back to drawPrimitive for its frame.
    default: QProxyStyle::drawComplexControl(control, option, painter, widget);
    }
}

QRect ApplicationStyle::subControlRect(ComplexControl control, const QStyleOptionComplex* option,
    SubControl part, const QWidget* widget) const
{
    // Fusion isn't asked for scroll bars. Qt's hit test uses these rectangles, so a change to them
    // also moves the places that take clicks.
    if (control == CC_ScrollBar)
        return scrollBarRect(*option, part);
    const auto rect = QProxyStyle::subControlRect(control, option, part, widget);
    // Only the left edge moves, by 4 - 2 = 2 pixels. The right one stays where Fusion put it,
    // beside the arrow or the step buttons.
    const auto isText = (control == CC_ComboBox && part == SC_ComboBoxEditField)
        || (control == CC_SpinBox && part == SC_SpinBoxEditField);
    // The text in them keeps 2 more to itself.
    return isText ? rect.adjusted(textInset - 2, 0, 0, 0) : rect;
}

QRect ApplicationStyle::subElementRect(
    SubElement element, const QStyleOption* option, const QWidget* widget) const
{
    const auto rect = QProxyStyle::subElementRect(element, option, widget);
    if (element == SE_LineEditContents) {
        const auto* frame = qstyleoption_cast<const QStyleOptionFrame*>(option);
        // Takes 4 pixels from each side, so that 100 become 92. Fields without a frame are left
        // alone: inside a combo box or spin box, subControlRect has already made the inset.
        if (frame && frame->lineWidth > 0)
            return rect.adjusted(textInset, 0, -textInset, 0);
    }
    return rect;
}

QSize ApplicationStyle::sizeFromContents(ContentsType type, const QStyleOption* option,
    const QSize& contents, const QWidget* widget) const
{
    // Only a starting point: buttons and framed fields get their height afresh from the contents,
    // so Fusion's margins aren't added to the ones here.
    auto size = QProxyStyle::sizeFromContents(type, option, contents, widget);
    switch (type) {
    case CT_PushButton: {
        const auto* button = qstyleoption_cast<const QStyleOptionButton*>(option);
        const auto hasText = button && !button->text.isEmpty();
        size.setHeight(std::max(contents.height() + 6, controlHeight(widget)));
        // The least width is two and a half times the least height: 70 pixels at 28, or 60 at 24.
        // Contents 40 wide thus give max(68, 70) = 70, and contents 60 wide give 88. A button with
        // only a picture keeps Fusion's width.
        if (hasText)
            size.setWidth(std::max(contents.width() + 28, controlHeight(widget) * 5 / 2));
        return size;
    }
    case CT_LineEdit: {
        const auto* frame = qstyleoption_cast<const QStyleOptionFrame*>(option);
        // Without a frame, Fusion's size holds, so a line edit placed inside another control
        // doesn't force its height on it.
        if (frame && frame->lineWidth > 0)
            size.setHeight(std::max(contents.height() + 4, controlHeight(widget)));
        return size;
    }
    case CT_ComboBox:
    case CT_SpinBox:
        // The additional width covers the 2 pixels that subControlRect takes from the text;
        // without it the longest entry could be cut off.
        return { size.width() + 4, std::max(contents.height() + 4, controlHeight(widget)) };
    case CT_ToolButton: {
        const auto* button = qstyleoption_cast<const QStyleOptionToolButton*>(option);
        const auto isLabelled = button && button->toolButtonStyle == Qt::ToolButtonTextUnderIcon;
        return isLabelled ? size + QSize(10, 4) : size;
    }
    case CT_ItemViewItem: return { size.width(), std::max(size.height(), 24) };
    case CT_MenuItem: {
        const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(option);
        // A separator has a fixed height and must leave before the least height of 26 is applied.
        if (item && item->menuItemType == QStyleOptionMenuItem::Separator)
            return { size.width(), 9 };
        // The mark column depends on the whole menu, not on this entry, so entries that can't be
        // checked get it as well and the texts stay in line. An entry of 100 by 22 becomes 100 +
        // 12 + 20 = 132 by 26 in a menu with both marks and pictures, otherwise 112 by 26.
        const auto markWidth = item ? ControlShapes::menuMarkWidth(*item) : 0;
        return { size.width() + 12 + markWidth, std::max(size.height(), 26) };
    }
    // Counted from the bare contents, so Fusion's own spacing has no part in it.
    case CT_MenuBarItem: return { contents.width() + 18, contents.height() + 10 };
    case CT_TabBarTab: return { size.width() + 8, std::max(size.height(), 30) };
    case CT_HeaderSection: return { size.width(), std::max(size.height(), 24) };
    default: return size;
    }
}

int ApplicationStyle::pixelMetric(
    PixelMetric metric, const QStyleOption* option, const QWidget* widget) const
{
    switch (metric) {
    case PM_IndicatorWidth:
    case PM_IndicatorHeight:
    case PM_ExclusiveIndicatorWidth:
    // Check boxes and radio buttons share one size, so their labels line up when they stand below
    // each other.
    case PM_ExclusiveIndicatorHeight: return 16;
    case PM_CheckBoxLabelSpacing:
    case PM_RadioButtonLabelSpacing: return 7;
    case PM_ButtonShiftHorizontal:
    // Zero keeps text and picture in place while a button is held down.
    case PM_ButtonShiftVertical: return 0;
    case PM_HeaderMargin: return 6;
    case PM_ScrollBarExtent: return 12;
    case PM_ScrollBarSliderMin: return 28;
    case PM_SliderThickness:
    case PM_SliderControlThickness:
    // Length and thickness are equal, which gives the handle a square to be drawn in.
    case PM_SliderLength: return 18;
    case PM_MenuHMargin:
    // With a panel width of 0 these margins alone keep the entries off the frame at the menu's
    // edge.
    case PM_MenuVMargin: return 5;
    // With a frame of its own a long menu doesn't scroll at all where its last whole entry ends
    // exactly at the arrow.
    case PM_MenuPanelWidth: return 0;
    case PM_MenuBarHMargin: return 6;
    case PM_MenuBarVMargin: return 2;
    case PM_MenuBarItemSpacing: return 0;
    case PM_MenuBarPanelWidth: return 0;
    case PM_ToolTipLabelFrameWidth: return 5;
    case PM_ToolBarFrameWidth: return 0;
    case PM_ToolBarItemSpacing: return 4;
    case PM_ToolBarItemMargin: return 6;
    case PM_TabBarTabShiftVertical: return 0;
    case PM_TabBarTabOverlap: return 0;
    default: return QProxyStyle::pixelMetric(metric, option, widget);
    }
}

int ApplicationStyle::styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
    QStyleHintReturn* result) const
{
    switch (hint) {
    case SH_EtchDisabledText:
    case SH_DialogButtonBox_ButtonsHaveIcons:
    // Zero makes a combo box open as a list, not as a menu laid over the chosen entry.
    case SH_ComboBox_Popup: return 0;
    // A left click beside the handle jumps to that place instead of moving by a page.
    case SH_ScrollBar_LeftClickAbsolutePosition: return 1;
    // The marking includes the picture of an item, not just its name.
    case SH_ItemView_ShowDecorationSelected: return 1;
    // A field without one has no ground, and what is typed would stand on the old name.
    case SH_ItemView_DrawDelegateFrame: return 1;
    // Otherwise a long menu gets columns, of which the last ones lie beyond the screen.
    case SH_Menu_Scrollable: return 1;
    default: return QProxyStyle::styleHint(hint, option, widget, result);
    }
}

QIcon ApplicationStyle::standardIcon(
    StandardPixmap picture, const QStyleOption* option, const QWidget* widget) const
{
    switch (picture) {
    case SP_MessageBoxInformation:
        return symbolIcon(QStringLiteral("info.circle"), SystemColor::Blue);
    case SP_MessageBoxQuestion:
        return symbolIcon(QStringLiteral("questionmark.circle"), SystemColor::Blue);
    // A warning and an error share one sign and differ in colour alone.
    case SP_MessageBoxWarning:
        return symbolIcon(QStringLiteral("exclamationmark.triangle"), SystemColor::Orange);
    case SP_MessageBoxCritical:
        return symbolIcon(QStringLiteral("exclamationmark.triangle"), SystemColor::Red);
    // Those of the file panel. The pictures of a light theme could hardly be seen on dark ground.
    case SP_ArrowBack: return symbolIcon(QStringLiteral("arrow.left"));
    case SP_ArrowForward: return symbolIcon(QStringLiteral("arrow.right"));
    case SP_FileDialogToParent: return symbolIcon(QStringLiteral("arrow.up"));
    case SP_FileDialogNewFolder: return symbolIcon(QStringLiteral("folder.badge.plus"));
    // Shown where the desktop's theme has none for files.
    case SP_DirIcon:
    case SP_DirClosedIcon:
    case SP_DirOpenIcon:
    case SP_DirLinkIcon:
    // Open, closed, linked and home folders all look the same.
    case SP_DirHomeIcon: return Pictures::icon(QStringLiteral("Folder"));
    case SP_ComputerIcon:
    case SP_DriveHDIcon: return Pictures::icon(QStringLiteral("ExternalDrive"));
    case SP_FileIcon:
    case SP_FileLinkIcon: return symbolIcon(QStringLiteral("doc"));
    default: return QProxyStyle::standardIcon(picture, option, widget);
    }
}

// Disabled pictures and the other modes are still worked out by Fusion; only the selected mode
// returns the picture as it is.
QPixmap ApplicationStyle::generatedIconPixmap(
    QIcon::Mode mode, const QPixmap& picture, const QStyleOption* option) const
{
    // Others mix the marking's blue into the pictures of selected rows.
    return mode == QIcon::Selected ? picture
                                   : QProxyStyle::generatedIconPixmap(mode, picture, option);
}

void ApplicationStyle::polish(QWidget* widget)
{
    QProxyStyle::polish(widget);
    // With this attribute Qt repaints a widget when the mouse enters or leaves it. Without it a
    // control could keep the look it had before, as the hovered state is only read while painting.
    if (widget->inherits("QAbstractButton") || widget->inherits("QComboBox")
        || widget->inherits("QScrollBar") || widget->inherits("QSlider"))
        widget->setAttribute(Qt::WA_Hover);
    if (widget->inherits("QScrollBar"))
        widget->setAttribute(Qt::WA_OpaquePaintEvent, false);
}
