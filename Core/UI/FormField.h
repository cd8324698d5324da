#pragma once

#include "Platform/Base/Values/Flag.h"

#include <QColor>
#include <QDate>
#include <QHash>
#include <QMap>
#include <QWidget>

class QVBoxLayout;

/// What a form is told about one of its fields. An entry of the wrong kind counts as missing.
class FormFieldDescription {
public:
    FormFieldDescription(const Value& properties, int controlWidth);

    std::optional<QString> text(const char* key) const
    {
        return used(key, m_properties[key].text());
    }
    /// A text that the form shows. Also a number, such as a year.
    std::optional<QString> shownText(const char* key) const;
    std::optional<bool> boolean(const char* key) const
    {
        return used(key, flagOf(m_properties[key]));
    }
    /// Whole numbers count too, infinite ones don't.
    std::optional<double> number(const char* key) const;
    std::optional<QStringList> textList(const char* key) const
    {
        return used(key, m_properties[key].textList());
    }
    std::optional<QStringList> shownTexts(const char* key) const;
    /// One of these options, or any while there are none.
    std::optional<QString> choice(const char* key, const QStringList& options) const;
    /// Written like "2026-12-25".
    std::optional<QDate> date(const char* key) const;
    /// Written like "#3366CC".
    std::optional<QColor> color(const char* key) const;
    /// Does it say all that its type needs?
    bool isComplete() const;
    /// Entries that were of no use. True for those that are known: they are of another kind.
    QMap<QString, bool> unreadKeys() const;

    const std::optional<QString> type;
    const std::optional<QString> id;
    const std::optional<QString> label;
    const int controlWidth;

private:
    template <class Entry>
    std::optional<Entry> used(const char* key, std::optional<Entry> entry) const
    {
        m_reads[key] |= entry.has_value();
        return entry;
    }

    Value m_properties;
    /// The keys that were looked up, and whether their entries were of use.
    mutable QHash<QString, bool> m_reads;
};

/// One row of a form: its caption, and the control that holds the value. Each field type is a
/// class of its own; what a type has no use for does nothing.
class FormField : public QWidget {
public:
    /// Nothing for a type that isn't known.
    static FormField* make(const FormFieldDescription& description);

    /// Under which the form keeps the value; a field without one can't be found again.
    const std::optional<QString> id;

    /// Nothing when the field gives none.
    virtual std::optional<Value> value() const { return {}; }
    /// A value of another kind changes nothing.
    virtual void setValue(const Value&) { }
    virtual void setPlaceholder(const QString&) { }
    virtual void setOptions(const QStringList&) { }
    virtual void setLabelText(const QString&) { }
    virtual void setControlEnabled(bool isEnabled);
    virtual void setLoading(bool) { }
    virtual bool isLoading() const { return false; }
    /// Can't the field read what was entered? Its value would be missing.
    virtual bool isWrong() const { return false; }
    /// Tells that, and gives the field the keys.
    void askAgain();

    /// Shows a value of the plugin. What the user has selected there stays selected.
    void giveValue(const Value& value);
    /// What it holds now is the plugin's, not the user's.
    void noteGivenValue() { m_givenValue = value(); }
    bool isFilledIn() const { return m_isComposing || isWrong() || value() != m_givenValue; }

    /// What sets it off from the row above, beside the form's own spacing.
    virtual int spaceAbove() const { return 0; }

protected:
    explicit FormField(const FormFieldDescription& description);
    /// The value is the user's now, even when it is the same as before.
    void noteChoice() { m_givenValue.reset(); }

    /// What the field needs in place of something wrong, and how that is written.
    struct Request {
        QString need;
        QString example;
    };
    /// For a number, unless the field wants something else.
    virtual Request request(const QString& name) const;

    void addCaption(const QString& text);
    /// Adds a row in the width of the form.
    void addRow(QWidget* row);
    /// Adds the row with the control that holds the value. `row` may be that control.
    void addRow(QWidget* row, QWidget* control);
    /// The wheel scrolls the form; it doesn't change the control under the pointer.
    void leaveWheelToForm(QWidget* control);

    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    const int m_controlWidth;
    const QString m_accessibleName;
    QVBoxLayout* m_layout;
    QWidget* m_control = nullptr;
    std::optional<Value> m_givenValue;
    /// Is a Chinese word being chosen there? It isn't a part of the value yet.
    bool m_isComposing = false;
    bool m_leavesWheel = false;
};
