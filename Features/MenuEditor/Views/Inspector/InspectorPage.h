#pragma once

#include "Common/Views/BaseView.h"
#include "Features/MenuEditor/ViewModels/InspectorViewModel.h"

#include <QVBoxLayout>

class ChoiceBox;
class PlaceholderTextView;

/// One tab of an inspector: a column of controls with a stated gap above each row. Its controls
/// show a field of the item and write what the user changes.
class InspectorPage : public BaseView {
    Q_OBJECT
public:
    explicit InspectorPage(std::shared_ptr<InspectorViewModel> viewModel);

    static constexpr int rowGap = 12;
    static constexpr int sectionGap = 24;
    /// Between a caption and its control.
    static constexpr int captionGap = 4;

    /// The first row has no gap but the margin of the page.
    void add(QWidget* row, int gap = rowGap);
    /// As wide as it needs to be.
    void addNarrow(QWidget* row, int gap = rowGap);
    void addHeading(const QString& text, int gap = sectionGap);
    /// A caption with the control below it, which gets its name.
    Label* addCaptioned(const QString& caption, QWidget* control, const QString& help = {});
    /// The rows fill the height instead of keeping to the top.
    void stretchLastRow();

    // Controls of one field.

    QCheckBox* makeSwitch(const QString& title, bool MenuItem::*field);
    /// Saved when editing ends.
    QLineEdit* makeField(const QString& placeholder, std::optional<QString> MenuItem::*field);

    struct Choice {
        QString title;
        /// Empty for none, where the field knows that.
        QString value;
    };
    /// A stored value that is no choice looks like this one, and stays until the user chooses.
    ChoiceBox* makeChoices(
        const QList<Choice>& choices, QString MenuItem::*field, int shownForOthers = 0);
    ChoiceBox* makeChoices(const QList<Choice>& choices, std::optional<QString> MenuItem::*field,
        int shownForOthers = 0);

    /// Gets the field's value now and after each change of it. The next row shows it.
    template <class T, class Record>
    void follow(T Record::*field, std::function<void(const std::type_identity_t<T>&)> show)
    {
        holds(field);
        m_viewModel->formData.projection()
            .asObservable()
            .map([field](const MenuItem& item) { return item.*field; })
            .distinct()
            .bind(std::move(show))
            .disposedBy(disposeBag);
    }

    /// The next row shows this field.
    template <class T, class Record> void holds(T Record::*field)
    {
        const auto isDifferent = [field](const MenuItem& one, const MenuItem& other) {
            return one.*field != other.*field;
        };
        m_fields.append({ isDifferent, m_column->count() });
    }
    /// The row that looks different for the two; none when they look the same here.
    QWidget* rowThatDiffers(const MenuItem& one, const MenuItem& other) const;

private:
    template <class Text>
    ChoiceBox* choiceBox(const QList<Choice>& choices, Text MenuItem::*field, int shownForOthers);

    struct Field {
        std::function<bool(const MenuItem&, const MenuItem&)> isDifferent;
        /// That of its row in the column.
        int place;
    };

    const std::shared_ptr<InspectorViewModel> m_viewModel;
    QVBoxLayout* m_column;
    QList<Field> m_fields;
};
