/*
 * Builds a column of form rows and ties each control to one member of the menu item through a
 * pointer to member. Values reach a control through follow(), which reads the view model's form
 * data, and the user's edits go back through update() or updateAndSave(). Each followed field is
 * recorded with the number of layout entries at that moment, from which rowThatDiffers() later
 * finds its row. A control therefore has to be made right before its row is added.
 */
#include "Features/MenuEditor/Views/Inspector/InspectorPage.h"

#include "Common/Views/HelpButton.h"
#include "Common/Views/Label.h"
#include "Core/UI/FormControls.h"
#include "Platform/Desktop/Look/Appearance.h"

#include <algorithm>
#include <QCheckBox>
#include <QHBoxLayout>
#include <QLineEdit>

namespace {

constexpr int inset = 16;
constexpr int topInset = 8;

// An empty text stands for none, where the field knows that.
QString shownText(const QString& stored) { return stored; }
QString shownText(const std::optional<QString>& stored) { return stored.value_or(QString()); }
void store(const QString& text, QString& field) { field = text; }
// Together with the plain overload this lets choiceBox() treat both kinds of field alike. A choice
// with an empty value is stored as nullopt here, but as an empty string in a plain QString.
void store(const QString& text, std::optional<QString>& field)
{
    field = text.isEmpty() ? std::nullopt : std::optional(text);
}

}

InspectorPage::InspectorPage(std::shared_ptr<InspectorViewModel> viewModel)
    : m_viewModel(std::move(viewModel))
    , m_column(new QVBoxLayout(this))
{
    m_column->setContentsMargins(inset, topInset, inset, inset);
    m_column->setSpacing(0);
    m_column->setAlignment(Qt::AlignTop);
    // Who just misses a field and empties it would else delete in the menu.
    setFocusPolicy(Qt::ClickFocus);
}

void InspectorPage::add(QWidget* row, int gap)
{
    // Counted from zero, row n sits at layout index 2n: the second call puts its spacer at 1 and
    // its widget at 2. rowThatDiffers() relies on this.
    if (m_column->count() > 0)
        m_column->addSpacing(gap);
    m_column->addWidget(row);
}

void InspectorPage::addNarrow(QWidget* row, int gap)
{
    add(row, gap);
    // This works only once the row is in the layout. Without it the row would be stretched to the
    // width of the column.
    m_column->setAlignment(row, Qt::AlignLeft);
}

void InspectorPage::addHeading(const QString& text, int gap) { add(makeSectionHeader(text), gap); }

Label* InspectorPage::addCaptioned(const QString& caption, QWidget* control, const QString& help)
{
    auto* label = makeLabel(caption);
    if (help.isEmpty()) {
        addNarrow(label);
    } else {
        auto* row = new QWidget;
        auto* layout = new QHBoxLayout(row);
        layout->setContentsMargins(0, 0, 0, 0);
        layout->setSpacing(2);
        layout->addWidget(label);
        layout->addWidget(makeHelpButton(help));
        addNarrow(row);
    }
    control->setAccessibleName(caption);
    // The caption went in first, so a field followed before this call leads to the caption and not
    // to the control below it.
    add(control, captionGap);
    return label;
}

void InspectorPage::stretchLastRow()
{
    m_column->setAlignment({});
    // The stretch goes to the entry that is last now, so this has to be called after all rows are
    // added.
    m_column->setStretch(m_column->count() - 1, 1);
}

QWidget* InspectorPage::rowThatDiffers(const MenuItem& one, const MenuItem& other) const
{
    // The first recording of a field wins. Following it again further down for another purpose
    // doesn't change which row is found.
    const auto field = std::ranges::find_if(
        m_fields, [&](const Field& field) { return field.isDifferent(one, other); });
    if (field == m_fields.end())
        return nullptr;
    // Each row but the first comes after its gap.
    const auto place = field->place == 0 ? 0 : field->place + 1;
    // A field recorded at 3 entries has its spacer at index 3 and its row at 4. The limit leads a
    // field that was followed after the last row back to that row.
    return m_column->itemAt(std::min(place, m_column->count() - 1))->widget();
}

QCheckBox* InspectorPage::makeSwitch(const QString& title, bool MenuItem::*field)
{
    auto* box = makeCheckbox(title);
    follow(field, [box](bool isOn) { box->setChecked(isOn); });
    // Unlike toggled, clicked isn't sent by setChecked(), so showing a value doesn't save it
    // again.
    connect(box, &QCheckBox::clicked, this,
        [this, field](bool isOn) { m_viewModel->updateAndSave(field, isOn); });
    return box;
}

QLineEdit* InspectorPage::makeField(
    const QString& placeholder, std::optional<QString> MenuItem::*field)
{
    auto* line = makeTextField(placeholder);
    follow(field, [line](const std::optional<QString>& stored) {
        // The same text set again would move the cursor to its end.
        if (const auto text = shownText(stored); text != line->text())
            line->setText(text);
    });
    // Typing reaches the form data with each edit, but is saved only when editing ends.
    connect(line, &QLineEdit::textEdited, this, [this, field](const QString& text) {
        m_viewModel->update(field, text.isEmpty() ? std::nullopt : std::optional(text));
    });
    connect(line, &QLineEdit::editingFinished, this, [this] { m_viewModel->saveFormData(); });
    return line;
}

template <class Text>
ChoiceBox* InspectorPage::choiceBox(
    const QList<Choice>& choices, Text MenuItem::*field, int shownForOthers)
{
    auto* box = new ChoiceBox;
    box->setFont(Appearance::font(12));
    for (const auto& choice : choices)
        box->addItem(choice.title, choice.value);
    follow(field, [box, shownForOthers](const Text& stored) {
        // With the choices "a" and "b" and 0 for the others, a stored "c" gives -1 and shows "a".
        // Setting the index doesn't send activated, so "c" stays stored.
        const auto index = box->findData(shownText(stored));
        box->setCurrentIndex(index < 0 ? shownForOthers : index);
    });
    connect(box, &QComboBox::activated, this, [this, box, field](int index) {
        Text value;
        store(box->itemData(index).toString(), value);
        m_viewModel->updateAndSave(field, value);
    });
    return box;
}

// The template's body is in this file alone, so these two overloads make it usable from others.
ChoiceBox* InspectorPage::makeChoices(
    const QList<Choice>& choices, QString MenuItem::*field, int shownForOthers)
{
    return choiceBox(choices, field, shownForOthers);
}

ChoiceBox* InspectorPage::makeChoices(
    const QList<Choice>& choices, std::optional<QString> MenuItem::*field, int shownForOthers)
{
    return choiceBox(choices, field, shownForOthers);
}
