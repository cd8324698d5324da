/*
 * Makes the controls of the editors' views, so that they share fonts and the handling of plain
 * titles. The factories pass no parent: what they return belongs to the caller until a layout or
 * another widget takes it in.
 */
#include "Common/Views/BaseView.h"

#include "Common/Views/HelpButton.h"
#include "Common/Views/Label.h"
#include "Common/Views/SeparatorLine.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/PlainText.h"

#include <QCheckBox>
#include <QLineEdit>
#include <QPushButton>

BaseView::BaseView(QWidget* parent)
    : QWidget(parent)
{
}

Label* BaseView::makeLabel(const QString& text, double fontSize, QFont::Weight weight)
{
    return new Label(text, fontSize, weight);
}

QLineEdit* BaseView::makeTextField(const QString& placeholder, double fontSize)
{
    auto* field = new QLineEdit;
    field->setPlaceholderText(placeholder);
    field->setFont(Appearance::font(fontSize));
    // By itself a text that is too long shows its end.
    connect(field, &QLineEdit::textChanged, field, [field] {
        // Typing marks the field as modified, and `setText` clears that mark. So the view jumps to
        // the start only for a text that the program has set, and the cursor doesn't move under
        // the hands of someone who writes.
        if (!field->hasFocus() && !field->isModified())
            field->home(false);
    });
    return field;
}

QCheckBox* BaseView::makeCheckbox(const QString& title, double fontSize)
{
    auto* checkbox = new QCheckBox(PlainText::buttonTitle(title));
    checkbox->setFont(Appearance::font(fontSize));
    return checkbox;
}

QPushButton* BaseView::makeButton(const QString& title, Bezel bezel, double fontSize)
{
    auto* button = new QPushButton(PlainText::buttonTitle(title));
    button->setFont(Appearance::font(fontSize));
    // A flat button has no frame until it is pressed.
    button->setFlat(bezel == Bezel::Inline);
    return button;
}

SeparatorLine* BaseView::makeSeparator() { return new SeparatorLine; }

HelpButton* BaseView::makeHelpButton(const QString& message) { return new HelpButton(message); }

Label* BaseView::makeSectionHeader(const QString& text)
{
    return new Label(text, 12, QFont::Bold, SystemColor::SecondaryLabel);
}
