/*
 * Makes the rows of a form from their descriptions and reads and writes their values.
 * FormFieldDescription converts the properties and notes in m_reads which keys were asked for and
 * whether they were usable. FormField::make picks a class by type; its constructor reads the rest
 * of the keys, puts a caption above the control and registers the control with addRow. Later
 * values come in through giveValue, which keeps cursor and selection, and go out through value. A
 * field that reports isWrong is brought back to the user by askAgain, with the words of its
 * request.
 */
#include "Core/UI/FormField.h"

#include "Common/Views/Label.h"
#include "Common/Views/PlaceholderTextView.h"
#include "Common/Views/SeparatorLine.h"
#include "Core/UI/DropZoneView.h"
#include "Core/UI/FormControls.h"
#include "Core/UI/FormFieldContainer.h"
#include "Platform/Base/Files/JoinedPath.h"
#include "Platform/Base/Files/TypedPath.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/WrittenText.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Dialogs/FilePanel.h"
#include "Platform/Desktop/Look/AccessibleControls.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Windows/KeptKeys.h"
#include "Platform/Desktop/Windows/KeysInSight.h"

#include <cmath>
#include <QAccessible>
#include <QCheckBox>
#include <QEvent>
#include <QFileInfo>
#include <QHBoxLayout>
#include <QInputMethodEvent>
#include <QLocale>
#include <QMouseEvent>
#include <QPushButton>
#include <QRegularExpression>
#include <QScrollBar>

namespace {

/// What isn't finite can't be shown.
std::optional<double> finiteNumber(const Value& value)
{
    // Infinity and NaN are treated like a value that is no number at all.
    const auto number = value.number();
    return number && std::isfinite(*number) ? number : std::nullopt;
}

/// What came from the plugin stays as it is.
QString typedText(const QLineEdit& field)
{
    // QLineEdit sets the modified flag when the user edits and clears it in setText, so it tells
    // typed text from given text.
    return field.isModified() ? PlainText::onOneLine(field.text()) : field.text();
}

/// A key may have several lines. Behind a single one, the line break was only copied along, and
/// nobody sees it among the dots.
QString typedSecret(const QLineEdit& field)
{
    // "abc" with a line break behind it gives "abc". Two lines don't match, because the first
    // group can't cross a break, so a key of several lines stays whole with its last break. A text
    // of breaks alone doesn't match either.
    static const QRegularExpression singleLine(QStringLiteral("\\A([^\\r\\n]+)[\\r\\n]+\\z"));
    const auto line = singleLine.match(field.text());
    return field.isModified() && line.hasMatch() ? line.captured(1) : field.text();
}

/// Lies in a widget of its own.
QHBoxLayout* makeRow()
{
    // Callers get the layout and reach its widget by parentWidget(). That widget has no owner
    // until addRow puts it into the field.
    auto* layout = new QHBoxLayout(new QWidget);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(8);
    return layout;
}

}

// An "id" that is no text counts as absent, and "key" takes its place.
FormFieldDescription::FormFieldDescription(const Value& properties, int controlWidth)
    : type(properties["type"].text())
    , id(properties["id"].text() ? properties["id"].text() : properties["key"].text())
    , label(writtenText(properties["label"]))
    , controlWidth(controlWidth)
    , m_properties(properties)
{
    // These have been read above. One of another kind stays unread, so that its author hears of it.
    for (const auto* key : { "type", "id", "key" })
        text(key);
    used("label", label);
}

std::optional<double> FormFieldDescription::number(const char* key) const
{
    return used(key, finiteNumber(m_properties[key]));
}

std::optional<QString> FormFieldDescription::shownText(const char* key) const
{
    return used(key, writtenText(m_properties[key]));
}

std::optional<QStringList> FormFieldDescription::shownTexts(const char* key) const
{
    return used(key, writtenTexts(m_properties[key]));
}

// Without options any text passes, since the list may come later. With the options "a" and "b", a
// default of "c" gives nothing and so counts as not usable.
std::optional<QString> FormFieldDescription::choice(
    const char* key, const QStringList& options) const
{
    const auto text = writtenText(m_properties[key]);
    const bool isPossible = text && (options.isEmpty() || options.contains(*text));
    return used(key, isPossible ? text : std::nullopt);
}

// A day that doesn't exist, such as the 30th of February, gives an invalid date and is treated
// like a missing one.
std::optional<QDate> FormFieldDescription::date(const char* key) const
{
    const auto date = QDate::fromString(m_properties[key].text().value_or(QString()), "yyyy-MM-dd");
    return used(key, date.isValid() ? std::optional(date) : std::nullopt);
}

std::optional<QColor> FormFieldDescription::color(const char* key) const
{
    return used(key, ColorWell::parsed(m_properties[key].text().value_or(QString())));
}

// Labels and separators do without id and label. The constructors of the other types rely on this
// test when they read the label unchecked.
bool FormFieldDescription::isComplete() const
{
    return type == QLatin1String("label") || type == QLatin1String("separator") || (id && label);
}

// Ask for this after the field has been made, because its constructor does the reading. For a
// slider, "min" with the text "low" was asked for but not usable and gives true; a misspelt key
// that nobody asked for gives false. Keys that are no texts are passed over.
QMap<QString, bool> FormFieldDescription::unreadKeys() const
{
    QMap<QString, bool> unread;
    const auto properties = m_properties.dictionary().value_or(Value::Dictionary());
    for (auto entry = properties.begin(); entry != properties.end(); ++entry) {
        const auto name = entry.key().text();
        // An empty table may be a list that is filled later.
        if (name && entry.value() != Value::Dictionary() && !m_reads.value(*name))
            unread.insert(*name, m_reads.contains(*name));
    }
    return unread;
}

// m_control stays empty until a constructor calls addRow with a control. A separator never does,
// so code that uses m_control has to allow for that.
FormField::FormField(const FormFieldDescription& description)
    : id(description.id)
    , m_controlWidth(description.controlWidth)
    , m_accessibleName(description.label.value_or(QString()))
    , m_layout(new QVBoxLayout(this))
{
    setFixedWidth(m_controlWidth);
    m_layout->setContentsMargins(0, 0, 0, 0);
    m_layout->setSpacing(4);
}

// Without an entry the control is simply disabled, and Qt passes the keys on to the next widget if
// it had them.
void FormField::setControlEnabled(bool isEnabled)
{
    if (!m_control)
        return;
    // Whoever is typing there would go on in the next field, in place of what that holds.
    if (isEnabled || isFilledIn())
        setEnabledKeepingKeys(*m_control, isEnabled);
    else
        m_control->setEnabled(false);
}

// Needs a control. It gets the keys and is scrolled into view before the message opens, so that
// the user sees which field is meant and can type as soon as the message is gone.
void FormField::askAgain()
{
    m_control->setFocus();
    bringIntoSight(*m_control);
    const auto [need, example] = request(m_accessibleName);
    Alert::tell(window(), need, example);
}

// These words suit the number fields; fields that ask for something else override them. The
// example is written in the user's locale, so it reads 1,5 where a comma separates the decimals.
FormField::Request FormField::request(const QString& name) const
{
    return { localized("「%@」需要填写数字。", name),
        localized("小数请写成 %@。", QLocale().toString(1.5)) };
}

// For values that come from the program. noteGivenValue has to follow setValue, since it is the
// new value that must not pass for an entry of the user. The window is asked for its focus widget,
// which it remembers even while another window is active.
void FormField::giveValue(const Value& value)
{
    auto* text = qobject_cast<QLineEdit*>(m_control);
    if (!text || window()->focusWidget() != text) {
        setValue(value);
        return noteGivenValue();
    }
    // setText drops the selection and puts the cursor at the end, so both are noted first. If all
    // 5 of 5 characters were selected, all of the new text is; if 2 were, the same range is
    // selected again. An empty field has 0 of 0 selected and counts as wholly selected. A cursor
    // that stood at the end stays at the end of the new text.
    const auto cursor = text->cursorPosition();
    const auto length = text->text().size();
    const auto selectionStart = text->selectionStart();
    const auto selectionLength = text->selectionLength();
    setValue(value);
    noteGivenValue();
    // What is typed next takes its place, as after Tab.
    if (selectionLength == length)
        text->selectAll();
    else if (selectionLength > 0)
        text->setSelection(selectionStart, selectionLength);
    else if (cursor < length)
        text->setCursorPosition(cursor);
}

// Rows appear in the order of the calls, so a caption has to be added before its control.
void FormField::addCaption(const QString& text)
{
    auto* caption = new Label(PlainText::wrapping(text), 13, QFont::Medium);
    caption->setWordWrap(true);
    addRow(caption);
}

void FormField::addRow(QWidget* row)
{
    row->setFixedWidth(m_controlWidth);
    m_layout->addWidget(row);
}

// The row is what is laid out; the control in it is what gets the keys, the name for screen
// readers and the event filter. They differ where a row holds several widgets. The control needs
// the name because its caption is a separate label.
void FormField::addRow(QWidget* row, QWidget* control)
{
    m_control = control;
    control->setAccessibleName(m_accessibleName);
    control->installEventFilter(this);
    addRow(row);
}

// StrongFocus takes the keys by Tab and click but not by the wheel, so scrolling past the control
// doesn't give it the keys.
void FormField::leaveWheelToForm(QWidget* control)
{
    control->setFocusPolicy(Qt::StrongFocus);
    m_leavesWheel = true;
}

// Sees the events of the control before the control does. Text that an input method is still
// composing isn't part of the control's text yet, so it is noted here.
bool FormField::eventFilter(QObject* watched, QEvent* event)
{
    if (event->type() == QEvent::InputMethod)
        m_isComposing = !static_cast<QInputMethodEvent*>(event)->preeditString().isEmpty();
    if (event->type() != QEvent::Wheel || !m_leavesWheel)
        return QWidget::eventFilter(watched, event);
    // Both steps are needed: true keeps the event from the control, and because it is ignored, Qt
    // offers it to the parents until the scroll area takes it.
    event->ignore();
    return true;
}

namespace {

/// A text that the form shows, with or without a caption.
class LabelField : public FormField {
public:
    explicit LabelField(const FormFieldDescription& description)
        : FormField(description)
        , m_label(new Label)
    {
        // An empty label makes no caption, so no gap is left above the text.
        if (!description.label.value_or(QString()).isEmpty())
            addCaption(*description.label);
        m_label->setWordWrap(true);
        m_label->setProperty(accessibleRoleProperty, QAccessible::Paragraph);
        addRow(m_label, m_label);
        // Has to follow addRow, which gives the label the caption as its accessible name; here the
        // text itself takes that place.
        setLabelText(description.shownText("text").value_or(QString()));
    }

    void setLabelText(const QString& text) override
    {
        m_label->setText(PlainText::wrapping(text));
        m_label->setAccessibleName(text);
    }
    void setValue(const Value& value) override
    {
        if (const auto text = writtenText(value))
            setLabelText(*text);
    }
    // Added by the form above this row, except when it is the first one.
    int spaceAbove() const override { return 12; }

private:
    Label* m_label;
};

// A line with a little room above it. It has no control, so there is nothing to enable or disable.
class SeparatorField : public FormField {
public:
    explicit SeparatorField(const FormFieldDescription& description)
        : FormField(description)
    {
        layout()->setContentsMargins(0, 8, 0, 0);
        addRow(new SeparatorLine);
    }
};

/// A field whose control can be replaced by a sign that it is loading.
class LoadingField : public FormField {
public:
    void setLoading(bool isLoading) override { m_container->setLoading(isLoading); }
    bool isLoading() const override { return m_container->isLoading(); }

protected:
    // The container is the row, while the name, the keys and the event filter go to the control
    // inside it. The control goes in before the loading state is set, so that there is something
    // to replace.
    LoadingField(const FormFieldDescription& description, QWidget* control)
        : FormField(description)
        , m_container(new FormFieldContainer)
    {
        addCaption(*description.label);
        m_container->setContent(control);
        addRow(m_container, control);
        m_container->setLoading(description.boolean("loading").value_or(false));
    }

private:
    FormFieldContainer* m_container;
};

class TextField : public LoadingField {
public:
    // The line edit is made before the base class is built, because that already puts it into the
    // row. NumberField and SelectField do the same.
    explicit TextField(const FormFieldDescription& description)
        : TextField(description, new QLineEdit)
    {
    }

    std::optional<Value> value() const override { return typedText(*m_text); }
    void setValue(const Value& value) override
    {
        // A value that can't be written as text leaves the field as it is. An empty text empties
        // it.
        if (const auto text = writtenText(value))
            m_text->setText(*text);
    }
    void setPlaceholder(const QString& text) override { m_text->setPlaceholderText(text); }

protected:
    TextField(const FormFieldDescription& description, QLineEdit* text)
        : LoadingField(description, text)
        , m_text(text)
    {
        // During construction this is the setValue of this class, even when a subclass is being
        // made.
        setValue(description.shownText("default").value_or(QString()));
    }

    QLineEdit* m_text;
};

class SecureField : public TextField {
public:
    explicit SecureField(const FormFieldDescription& description)
        : TextField(description)
    {
        m_text->setEchoMode(QLineEdit::Password);
    }

    // Unlike the text field it doesn't put the text on one line, which would spoil a key of
    // several lines.
    std::optional<Value> value() const override { return typedSecret(*m_text); }
};

/// Like a secure field, but it never shows that it is loading.
class PasswordField : public SecureField {
public:
    explicit PasswordField(const FormFieldDescription& description)
        : SecureField(description)
    {
        // The base constructor has already applied "loading" from the description, so it is undone
        // here. The call names SecureField because the override below does nothing.
        SecureField::setLoading(false);
    }

    void setLoading(bool) override { }
};

class NumberField : public LoadingField {
public:
    explicit NumberField(const FormFieldDescription& description)
        : NumberField(description, new NumberTextField)
    {
    }

    // Gives nothing for an empty text too, so such a field is left out of the answer.
    std::optional<Value> value() const override { return m_number->number(); }
    void setValue(const Value& value) override
    {
        if (const auto number = finiteNumber(value))
            m_number->setNumber(*number);
    }
    bool isWrong() const override { return m_number->isWrong(); }

private:
    NumberField(const FormFieldDescription& description, NumberTextField* number)
        : LoadingField(description, number)
        , m_number(number)
    {
        // Without a usable default the text stays empty instead of becoming 0.
        setValue(Value::orNull(description.number("default")));
    }

    NumberTextField* m_number;
};

// Keeps a choice across changes of its list. m_awaited holds the title that is to be chosen, be it
// a default that came before the options or a choice whose option has gone.
class SelectField : public LoadingField {
public:
    explicit SelectField(const FormFieldDescription& description)
        : SelectField(description, new ChoiceBox)
    {
    }

    std::optional<Value> value() const override { return m_choices->currentText(); }
    void setValue(const Value& value) override { select(writtenText(value)); }
    // Suppose "b" was chosen by the user and the new options are "a" and "c". Filling the emptied
    // box makes Qt choose "a", and "b" isn't found, so the box is set to no choice and isWrong
    // asks for a new one. Had the user chosen nothing, "a" would stay and count as given.
    void setOptions(const QStringList& options) override
    {
        const bool isChosen = isFilledIn();
        // With no choice in the box, m_awaited keeps the earlier title, which is chosen again once
        // a later list contains it.
        if (m_choices->currentIndex() >= 0)
            m_awaited = m_choices->currentText();
        m_choices->clear();
        m_choices->addItems(options);
        select(m_awaited);
        if (!isChosen)
            noteGivenValue();
        else if (m_choices->currentText() != m_awaited)
            // Another one in its place would pass for the user's choice.
            m_choices->setCurrentIndex(-1);
    }
    bool isWrong() const override
    {
        // An empty list isn't wrong, since the user could choose nothing there and would never get
        // past OK.
        return m_choices->isEnabled() && m_choices->count() > 0 && m_choices->currentIndex() < 0;
    }

protected:
    Request request(const QString& name) const override
    {
        return { localized("「%@」需要重新选择。", name),
            localized("之前选择的项目已不在列表中。") };
    }

private:
    SelectField(const FormFieldDescription& description, ChoiceBox* choices)
        : LoadingField(description, choices)
        , m_choices(choices)
    {
        const auto options = description.shownTexts("options").value_or(QStringList());
        choices->addItems(options);
        select(description.choice("default", options));
        // Qt sends activated when the user picks something, even the same item again, and not when
        // the program sets the index.
        connect(choices, &QComboBox::activated, this, [this] { noteChoice(); });
    }

    // A title is remembered only while the list is empty. Among existing options an unknown title
    // changes nothing, and one that differs in upper or lower case counts as unknown.
    void select(const std::optional<QString>& title)
    {
        if (!title)
            return;
        if (m_choices->count() == 0)
            m_awaited = *title;
        if (const auto index
            = m_choices->findText(*title, Qt::MatchExactly | Qt::MatchCaseSensitive);
            index >= 0)
            m_choices->setCurrentIndex(index);
    }

    ChoiceBox* m_choices;
    /// To be chosen as soon as it is among the options.
    QString m_awaited;
};

/// The title stands beside the box, since a check box of its own can't wrap it.
class CheckboxField : public FormField {
public:
    explicit CheckboxField(const FormFieldDescription& description)
        : FormField(description)
        , m_box(new QCheckBox)
        , m_title(new Label)
    {
        m_box->setChecked(description.boolean("default").value_or(false));
        m_title->setWordWrap(true);
        // As a label it would be said for the form, in place of the form's own texts.
        m_title->setProperty(accessibleRoleProperty, QAccessible::Paragraph);
        m_title->setText(PlainText::wrapping(*description.label));
        // In the middle of the first line.
        m_box->setFixedHeight(std::max(16, m_title->fontMetrics().height()));
        auto* row = makeRow();
        row->addWidget(m_box, 0, Qt::AlignTop);
        row->addWidget(m_title, 1);
        // The box is the control and gets the label as its accessible name, as it has no text of
        // its own.
        addRow(row->parentWidget(), m_box);
    }

    std::optional<Value> value() const override { return m_box->isChecked(); }
    void setValue(const Value& value) override
    {
        if (const auto isOn = flagOf(value))
            m_box->setChecked(*isOn);
    }
    // The base class would disable the box alone and leave the title looking active.
    void setControlEnabled(bool isEnabled) override
    {
        m_box->setEnabled(isEnabled);
        m_title->setEnabled(isEnabled);
    }

protected:
    // Accepts the press. Otherwise Qt would hand it on to the parents, the release would go there
    // as well, and a pull on the title could move the window.
    void mousePressEvent(QMouseEvent*) override { }
    // Works like a button: whoever lets go outside the row changes nothing. A disabled box ignores
    // click().
    void mouseReleaseEvent(QMouseEvent* event) override
    {
        if (event->button() == Qt::LeftButton && rect().contains(event->position().toPoint()))
            m_box->click();
    }

private:
    QCheckBox* m_box;
    Label* m_title;
};

class TextAreaField : public FormField {
public:
    explicit TextAreaField(const FormFieldDescription& description)
        : FormField(description)
        , m_text(new PlaceholderTextView)
    {
        addCaption(*description.label);
        m_text->setFont(Appearance::font());
        m_text->setFixedHeight(80);
        m_text->document()->setDocumentMargin(6);
        // Tab goes on to the next field, as in the rest of the form, and can't be typed into the
        // text.
        m_text->setTabChangesFocus(true);
        m_text->setPlainText(description.shownText("default").value_or(QString()));
        setPlaceholder(description.shownText("placeholder").value_or(QString()));
        addRow(m_text, m_text);
    }

    std::optional<Value> value() const override { return m_text->toPlainText(); }
    void setValue(const Value& value) override
    {
        const auto text = writtenText(value);
        if (!text)
            return;
        // Whoever reads or copies a part of it goes on there.
        auto cursor = m_text->textCursor();
        // Noted before setPlainText, which resets both ends of the selection and the scroll
        // position.
        const auto [anchor, position] = std::pair(cursor.anchor(), cursor.position());
        const auto scrolled = m_text->verticalScrollBar()->value();
        m_text->setPlainText(*text);
        // The count includes the paragraph end that closes each document: "abc" counts 4, and 3 is
        // the last place for the cursor. A cursor at 10 in the old text thus lands at 3.
        const auto end = m_text->document()->characterCount() - 1;
        cursor = m_text->textCursor();
        // The anchor goes first, and KeepAnchor then draws the selection from there, so its
        // direction is kept too.
        cursor.setPosition(std::min(anchor, end));
        cursor.setPosition(std::min(position, end), QTextCursor::KeepAnchor);
        m_text->setTextCursor(cursor);
        // Comes last, because setting the cursor may scroll to it.
        m_text->verticalScrollBar()->setValue(scrolled);
    }
    void setPlaceholder(const QString& text) override { m_text->setPlaceholderString(text); }
    void setControlEnabled(bool) override { }

private:
    PlaceholderTextView* m_text;
};

/// The limits of a slider or stepper.
NumberRange range(const FormFieldDescription& description)
{
    // The maximum is never below the minimum: 10 and 5 give 10 to 10, and a minimum of 200 without
    // a maximum gives 200 to 200, since the standard of 100 lies below it.
    const auto minimum = description.number("min").value_or(0);
    return { minimum, std::max(minimum, description.number("max").value_or(100)) };
}

class SliderField : public FormField {
public:
    explicit SliderField(const FormFieldDescription& description)
        : FormField(description)
        , m_slider(new NumberSlider(range(description)))
    {
        addCaption(*description.label);
        // Otherwise scrolling through the form would change the number whenever the pointer
        // crosses the slider.
        leaveWheelToForm(m_slider);
        setValue(Value::orNull(description.number("default")));
        addRow(m_slider, m_slider);
    }

    std::optional<Value> value() const override { return m_slider->number(); }
    void setValue(const Value& value) override
    {
        if (const auto number = finiteNumber(value))
            m_slider->setNumber(*number);
    }

private:
    NumberSlider* m_slider;
};

/// A number beside arrows.
class StepperField : public FormField {
public:
    explicit StepperField(const FormFieldDescription& description)
        : FormField(description)
        , m_number(new NumberTextField)
    {
        addCaption(*description.label);
        const auto limits = range(description);
        // A step of 0 or less is replaced by 1, as it would leave the number where it is or turn
        // the arrows around.
        const auto step = description.number("step").value_or(1);
        m_number->setNumber(description.number("default").value_or(limits.minimum));
        m_number->setFixedWidth(80);
        auto* stepper = new Stepper(limits, step > 0 ? step : 1, *m_number);
        // The number goes into the text field, which alone holds the value of this row.
        stepper->onChange = [this](double number) { m_number->setNumber(number); };

        auto* row = makeRow();
        row->addWidget(m_number);
        row->addWidget(stepper);
        row->addStretch();
        // The text field is the control, so it gets the name, while the arrows only stand beside
        // it.
        addRow(row->parentWidget(), m_number);
    }

    std::optional<Value> value() const override { return m_number->number(); }
    void setValue(const Value& value) override
    {
        if (const auto number = finiteNumber(value))
            m_number->setNumber(*number);
    }
    bool isWrong() const override { return m_number->isWrong(); }

private:
    NumberTextField* m_number;
};

/// A path that is typed or picked.
class PathField : public FormField {
public:
    // The default is read as plain text, without the conversion that texts for display go through,
    // because a path has to stay exact.
    PathField(const FormFieldDescription& description, FilePanel::Kind kind, const QString& hint)
        : FormField(description)
        , m_path(new PathTextField)
    {
        addCaption(*description.label);
        m_path->setText(description.text("default").value_or(QString()));
        m_path->setPlaceholderText(hint);
        auto* browse = new QPushButton(localized("浏览..."));
        // Each such button has the same title; the description tells a screen reader which field
        // it belongs to.
        browse->setAccessibleDescription(*description.label);
        connect(browse, &QPushButton::clicked, this, [this, kind] {
            const FilePanel panel { .kind = kind, .directory = presentFolder(kind) };
            panel.choose(this, [this](const QStringList& paths) {
                // An empty answer leaves the path that stands there. setText clears the modified
                // flag, so value() takes a picked path as it is, even one with a space at its end.
                if (!paths.isEmpty())
                    m_path->setText(paths.first());
            });
        });

        auto* row = makeRow();
        row->addWidget(m_path, 1);
        row->addWidget(browse);
        addRow(row->parentWidget(), m_path);
    }

    /// Nobody who reads the answer knows what a typed "~" means.
    std::optional<Value> value() const override
    {
        // A typed "/data/in/" with a space behind it becomes "/data/in". A path that was given or
        // picked isn't trimmed and keeps its last slash.
        const auto text = typedText(*m_path);
        // What was copied from elsewhere often has a space behind it, or a slash.
        return m_path->isModified() ? withoutLastSlash(typedPath(text.trimmed())) : typedPath(text);
    }
    void setValue(const Value& value) override
    {
        if (const auto path = value.text())
            m_path->setText(*path);
    }
    void setPlaceholder(const QString& text) override { m_path->setPlaceholderText(text); }

private:
    /// Empty when no whole path stands there.
    QString presentFolder(FilePanel::Kind kind) const
    {
        // The file panel starts where the field points. For "/a/b" a folder field gives "/a/b"
        // itself and a file field gives "/a". value() returns something for any text here, so it
        // can be used unchecked.
        const auto path = value()->text().value_or(QString());
        if (!path.startsWith('/'))
            return {};
        return kind == FilePanel::Kind::ChooseFolder ? path : QFileInfo(path).path();
    }

    QLineEdit* m_path;
};

class FileField : public PathField {
public:
    explicit FileField(const FormFieldDescription& description)
        : PathField(description, FilePanel::Kind::OpenFile, localized("选择文件..."))
    {
    }
};

class FolderField : public PathField {
public:
    explicit FolderField(const FormFieldDescription& description)
        : PathField(description, FilePanel::Kind::ChooseFolder, localized("选择文件夹..."))
    {
    }
};

class ColorField : public FormField {
public:
    explicit ColorField(const FormFieldDescription& description)
        : FormField(description)
        , m_well(new ColorWell)
    {
        addCaption(*description.label);
        // Without a usable default the well keeps the black that it starts with.
        if (const auto color = description.color("default"))
            m_well->setColor(*color);
        auto* row = makeRow();
        row->addWidget(m_well);
        row->addStretch();
        addRow(row->parentWidget(), m_well);
    }

    std::optional<Value> value() const override
    {
        // HexRgb leaves out the transparency, so the answer has the form "#RRGGBB", which is also
        // what a default is read from.
        return m_well->color().name(QColor::HexRgb).toUpper();
    }

private:
    ColorWell* m_well;
};

class DateField : public FormField {
public:
    // Starts with today, which stays when the default is missing or no date.
    explicit DateField(const FormFieldDescription& description)
        : FormField(description)
        , m_date(new DateBox(QDate::currentDate()))
    {
        addCaption(*description.label);
        leaveWheelToForm(m_date);
        if (const auto date = description.date("default"))
            m_date->setDate(*date);
        addRow(m_date, m_date);
    }

    std::optional<Value> value() const override
    {
        const auto date = m_date->date();
        // The ISO form has the same order as the one that defaults are read in, so an answer can
        // serve as a default later.
        return date ? std::optional<Value>(date->toString(Qt::ISODate)) : std::nullopt;
    }
    // Unlike a number, a date can't be left empty: an enabled field without a date holds up OK.
    bool isWrong() const override { return m_date->isEnabled() && !m_date->date(); }

protected:
    Request request(const QString& name) const override
    {
        return { localized("「%@」需要填写日期。", name),
            localized("请写成 %@。", QDate::currentDate().toString(Qt::ISODate)) };
    }

private:
    DateBox* m_date;
};

class DropzoneField : public FormField {
public:
    // The height is clamped before it becomes an int, so it fits: -5 gives 0 and 9000 gives 4000.
    // Infinity and NaN don't get that far, since number() refuses them, and 80 is used.
    explicit DropzoneField(const FormFieldDescription& description)
        : FormField(description)
        , m_zone(new DropZoneView({
              .placeholder
              = description.text("placeholder").value_or(localized("将文件拖到此处，或点击选择")),
              .allowedTypes
              = plainExtensions(description.textList("allowedTypes").value_or(QStringList())),
              .allowMultiple = description.boolean("multiple").value_or(false),
              .height = int(std::clamp(description.number("height").value_or(80), 0.0, 4000.0)),
          }))
    {
        addCaption(*description.label);
        m_zone->fitHint(description.controlWidth);
        // The default may be a list of files or a single text, which becomes a list of one.
        if (const auto files = description.textList("default"))
            m_zone->setFiles(*files);
        else if (const auto file = description.text("default"))
            m_zone->setFiles({ *file });
        addRow(m_zone, m_zone);
    }

    std::optional<Value> value() const override { return m_zone->files(); }
    void setControlEnabled(bool) override { }

private:
    DropZoneView* m_zone;
};

// Gives the constructors one common signature, so that pointers to them can stand in a table. The
// new field has no owner until the form adds it to its layout.
template <class Field> FormField* makeField(const FormFieldDescription& description)
{
    return new Field(description);
}

using Maker = FormField* (*)(const FormFieldDescription&);

const QHash<QString, Maker>& makers()
{
    // Built at the first call and kept until the process ends. Being a reference to an object on
    // the heap, it isn't destroyed at exit, when other code might still ask for it.
    static const auto& makers = *new QHash<QString, Maker> {
        { "label", makeField<LabelField> },
        { "separator", makeField<SeparatorField> },
        { "text", makeField<TextField> },
        { "secure", makeField<SecureField> },
        { "number", makeField<NumberField> },
        { "select", makeField<SelectField> },
        { "checkbox", makeField<CheckboxField> },
        { "textarea", makeField<TextAreaField> },
        { "password", makeField<PasswordField> },
        { "slider", makeField<SliderField> },
        { "stepper", makeField<StepperField> },
        { "file", makeField<FileField> },
        { "folder", makeField<FolderField> },
        { "color", makeField<ColorField> },
        { "date", makeField<DateField> },
        { "dropzone", makeField<DropzoneField> },
    };
    return makers;
}

}

// The description has to be complete, except for an unknown type, where nothing is built. Null
// tells the caller to report the type.
FormField* FormField::make(const FormFieldDescription& description)
{
    const auto type = description.type.value_or(QString());
    // An unknown type gives a null pointer, the default of the table's value type.
    if (const auto maker = makers().value(type)) {
        auto* field = maker(description);
        // Follows the constructor, so that the default counts as given and not as something the
        // user has entered.
        field->noteGivenValue();
        return field;
    }
    Log::warning("[FormDialogController] Unknown field type: ", type);
    return nullptr;
}
