/*
 * Puts the application's own look over Fusion as a single proxy style. Qt calls the public
 * overrides, which choose by element, control or metric and hand the drawing on to the private
 * methods, grouped by kind of control. The class has no fields and its drawing methods are const,
 * so one object can serve all widgets; what differs between them has to come from the option or
 * the widget. The two names at the top are dynamic properties with which other code marks single
 * actions and lists.
 */
#pragma once

#include <QProxyStyle>

/// True for an action that is a heading of its menu.
inline constexpr auto menuHeadingProperty = "menuHeading";

/// True for a list that obeys the keys of a search field, too.
inline constexpr auto searchedListProperty = "searchedList";

/// Draws the controls of all windows: flat, with soft corners and one clear outline, in the colours
/// of the palette. What it doesn't draw itself comes from Fusion.
class ApplicationStyle : public QProxyStyle {
    Q_OBJECT
public:
    ApplicationStyle();

    // A case added here or in drawControl has to return after drawing, or Fusion paints over it.
    void drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
        const QWidget* widget) const override;
    void drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
        const QWidget* widget) const override;
    void drawComplexControl(ComplexControl control, const QStyleOptionComplex* option,
        QPainter* painter, const QWidget* widget) const override;
    // Serves both drawing and hit tests, so what is seen and what can be clicked move together.
    QRect subControlRect(ComplexControl control, const QStyleOptionComplex* option, SubControl part,
        const QWidget* widget) const override;
    // Changes only the contents of line edits with a frame.
    QRect subElementRect(
        SubElement element, const QStyleOption* option, const QWidget* widget) const override;
    // Has to make up for the room that subControlRect takes from the text of combo boxes and spin
    // boxes.
    QSize sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& contents,
        const QWidget* widget) const override;
    // Metrics without a case come from Fusion, as do hints in styleHint.
    int pixelMetric(
        PixelMetric metric, const QStyleOption* option, const QWidget* widget) const override;
    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
        QStyleHintReturn* result) const override;
    QIcon standardIcon(
        StandardPixmap picture, const QStyleOption* option, const QWidget* widget) const override;
    // Keeps the pictures of selected rows in their own colours.
    QPixmap generatedIconPixmap(
        QIcon::Mode mode, const QPixmap& picture, const QStyleOption* option) const override;
    // Overriding one overload hides those for the palette and the application; the using line
    // below makes them callable again.
    void polish(QWidget* widget) override;
    using QProxyStyle::polish;

private:
    // Swaps the highlight for a calmer one in lists that the keys have left, then lets Fusion
    // paint.
    void drawRowGround(PrimitiveElement element, const QStyleOption& option, QPainter& painter,
        const QWidget* widget) const;

    // Buttons and marks: ApplicationStyle+Buttons.cpp
    void drawPushButton(const QStyleOption& option, QPainter& painter) const;
    // Drawn apart from the button's ground, which comes in an earlier call.
    void drawPushButtonLabel(
        const QStyleOption& option, QPainter& painter, const QWidget* widget) const;
    void drawToolButton(
        const QStyleOptionComplex& option, QPainter& painter, const QWidget* widget) const;
    void drawCheckBox(const QStyleOption& option, QPainter& painter) const;
    // Also used for the current row of a list; drawPrimitive then replaces the rectangle by that
    // of the whole item.
    void drawLabelFocus(const QStyleOption& option, QPainter& painter) const;
    void drawRadioButton(const QStyleOption& option, QPainter& painter) const;
    // The element tells which of the four directions is meant.
    void drawArrow(PrimitiveElement element, const QStyleOption& option, QPainter& painter) const;
    void drawBranch(const QStyleOption& option, QPainter& painter) const;

    // Fields, sliders and bars: ApplicationStyle+Fields.cpp
    void drawField(const QStyleOption& option, QPainter& painter) const;
    void drawFrame(const QStyleOption& option, QPainter& painter, const QWidget* widget) const;
    void drawGroupFrame(const QStyleOption& option, QPainter& painter, const QWidget* widget) const;
    void drawComboBox(
        const QStyleOptionComplex& option, QPainter& painter, const QWidget* widget) const;
    void drawSpinBox(
        const QStyleOptionComplex& option, QPainter& painter, const QWidget* widget) const;
    void drawSlider(
        const QStyleOptionComplex& option, QPainter& painter, const QWidget* widget) const;
    void drawScrollBar(
        const QStyleOptionComplex& option, QPainter& painter, const QWidget* widget) const;
    void drawProgressGroove(const QStyleOption& option, QPainter& painter) const;
    // False tells drawControl to let Fusion draw the contents.
    bool drawProgress(const QStyleOption& option, QPainter& painter) const;
    void drawMovingProgress(const QStyleOption& option, QPainter& painter) const;
    // The only source for the parts of a scroll bar, since subControlRect returns its answer
    // unchanged.
    QRect scrollBarRect(const QStyleOptionComplex& option, SubControl part) const;

    // Toolbars, menus, tabs and headers: ApplicationStyle+Bars.cpp
    void drawToolBar(const QStyleOption& option, QPainter& painter) const;
    void drawMenuBarItem(
        const QStyleOption& option, QPainter& painter, const QWidget* widget) const;
    // Shared by menus and tool tips, and called once their ground is painted.
    void drawMenuFrame(const QStyleOption& option, QPainter& painter) const;
    void drawMenuItem(const QStyleOption& option, QPainter& painter, const QWidget* widget) const;
    void drawTab(const QStyleOption& option, QPainter& painter) const;
    void drawHeaderSection(const QStyleOption& option, QPainter& painter) const;
    void drawHeaderLabel(
        const QStyleOption& option, QPainter& painter, const QWidget* widget) const;
    void drawSortMark(const QStyleOption& option, QPainter& painter, const QWidget* widget) const;
};
