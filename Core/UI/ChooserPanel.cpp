/*
 * Lets the user choose from a list that shrinks while they type. Each change of the search field
 * ends in `search`, which resets the model and then rebuilds the selection from positions among
 * all items, as rows mean something else after each search. `m_found` holds the item that the
 * search itself has selected, and `m_hidden` what the user had selected but can't see now. Clicks,
 * keys and `accept` have to keep both in line, or the answer would hold items that nobody chose.
 */
#include "Core/UI/ChooserPanel.h"

#include "Common/Views/SearchField.h"
#include "Core/UI/ChooserList.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Dialogs/SearchedList.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/ApplicationStyle.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Look/SystemColor.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QListView>
#include <QMouseEvent>
#include <QPainter>
#include <QPushButton>
#include <QScreen>
#include <QStyledItemDelegate>
#include <QVBoxLayout>
#include <utility>

namespace {

constexpr int rowHeight = 32;
constexpr int iconSize = 24;
constexpr int usualWidth = 500;
constexpr int leastWidth = 240;
constexpr int contentHeight = 400;
constexpr int margin = 12;

/// A row with an icon, a text and a smaller one below it.
class RowDelegate : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    QSize sizeHint(const QStyleOptionViewItem&, const QModelIndex&) const override
    {
        return { 0, rowHeight };
    }

    void paint(QPainter* painter, const QStyleOptionViewItem& option,
        const QModelIndex& index) const override
    {
        const auto& style = *option.widget->style();
        style.drawPrimitive(QStyle::PE_PanelItemViewItem, &option, painter, option.widget);
        const bool isSelected = option.state & QStyle::State_Selected;
        const auto icon = index.data(Qt::DecorationRole).value<QIcon>();
        const auto place = textPlace(option, icon);
        icon.paint(painter, option.rect.x() + 4, place.y() + (rowHeight - iconSize) / 2, iconSize,
            iconSize, Qt::AlignCenter, isSelected ? QIcon::Selected : QIcon::Normal);
        // From the active group, so that the text keeps its colour while another window is in use.
        const auto textColor = option.palette.color(
            QPalette::Active, isSelected ? QPalette::HighlightedText : QPalette::Text);
        const auto subText = index.data(ChooserList::SubTextRole).toString();
        const auto text = index.data(Qt::DisplayRole).toString();
        if (subText.isEmpty()) {
            drawLine(*painter, place, text, 13, textColor);
            return;
        }
        // The two lines share the 32 pixels of a row: the text takes 1 to 18 and the smaller one
        // 17 to 31, so their boxes overlap by one pixel.
        drawLine(*painter, { place.x(), place.y() + 1, place.width(), 17 }, text, 13, textColor);
        drawLine(*painter, { place.x(), place.y() + 17, place.width(), 14 }, subText, 10,
            isSelected ? textColor : SystemColor(SystemColor::SecondaryLabel).color());
    }

    /// A row that shows all of its texts needs no tool tip, which would hide others.
    bool helpEvent(QHelpEvent* event, QAbstractItemView* view, const QStyleOptionViewItem& option,
        const QModelIndex& index) override
    {
        const auto width = textPlace(option, index.data(Qt::DecorationRole).value<QIcon>()).width();
        const bool isWhole = fits(index.data().toString(), 13, width)
            && fits(index.data(ChooserList::SubTextRole).toString(), 10, width);
        return !isWhole && QStyledItemDelegate::helpEvent(event, view, option, index);
    }

private:
    static QRect textPlace(const QStyleOptionViewItem& option, const QIcon& icon)
    {
        // With an icon the text begins 4 + 24 + 4 = 32 pixels from the left edge, without one at
        // 4. Painting and the tool tip's test both use this place, so they agree on the width.
        return option.rect.adjusted(icon.isNull() ? 4 : 4 + iconSize + 4, 0, -4, 0);
    }

    static bool fits(const QString& text, double size, int width)
    {
        // The length is compared first, which spares measuring a huge text: 5,000 characters can't
        // fit into 300 pixels.
        return text.size() <= width
            && QFontMetrics(Appearance::font(size)).horizontalAdvance(text) <= width;
    }

    // The text is a copy because it may be cut. At a width of 200, a text of 1,000 characters
    // becomes its first 200 and its last 200. That is still too wide, so the ellipsis falls in the
    // middle and covers the seam.
    static void drawLine(
        QPainter& painter, const QRect& place, QString text, double size, const QColor& color)
    {
        const auto font = Appearance::font(size);
        painter.setFont(font);
        painter.setPen(color);
        // A whole file would take seconds to measure, and no letter is narrower than a pixel.
        if (text.size() > 2 * place.width())
            text = text.left(place.width()) + text.right(place.width());
        // Names and paths often differ only at their end.
        painter.drawText(place, Qt::AlignLeft | Qt::AlignVCenter | Qt::TextSingleLine,
            QFontMetrics(font).elidedText(text.replace('\n', ' '), Qt::ElideMiddle, place.width()));
    }
};

class RowsView : public QListView {
public:
    RowsView()
    {
        // Then its frame is that of a field.
        viewport()->setAutoFillBackground(false);
        setViewportMargins(3, 3, 3, 3);
    }
};

int fittingWidth(double width, const QScreen& screen)
{
    // Zero, negative numbers, infinity and NaN all mean the usual width.
    if (!std::isfinite(width) || width <= 0)
        return usualWidth;
    const double widest = screen.availableGeometry().width();
    // A width of 100 becomes 240, and 5,000 on a screen with 1,920 pixels becomes 1,920. The least
    // width is applied last and so wins on a screen that is narrower still.
    return int(std::max<double>(leastWidth, std::min(width, widest)));
}

}

// `makeNothingFound` uses the list, so `m_list` has to be declared before `m_nothingFound` in the
// class.
ChooserPanel::ChooserPanel(const QString& title, const QString& placeholder,
    const Value::List& items, bool multiSelect, double width)
    : m_searchField(new SearchField(placeholder))
    , m_items(new ChooserList(items, this))
    , m_list(new RowsView)
    , m_nothingFound(makeNothingFound(*m_list))
{
    setWindowTitle(title.isEmpty() ? Bundle::main().name() : PlainText::windowTitle(title));
    m_searchField->setMinimumHeight(28);
    m_searchField->setList(*m_list);
    m_searchField->installEventFilter(this);

    m_list->setModel(m_items);
    m_list->setItemDelegate(new RowDelegate(m_list));
    m_list->setUniformItemSizes(true);
    m_list->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_list->setSelectionMode(
        multiSelect ? QAbstractItemView::ExtendedSelection : QAbstractItemView::SingleSelection);
    m_list->setAccessibleName(title);
    m_list->setProperty(searchedListProperty, true);
    m_list->installEventFilter(this);
    // Mouse presses arrive at the viewport and keys at the list itself, so both are watched.
    m_list->viewport()->installEventFilter(this);

    auto* cancelButton = new QPushButton(localized("取消"));
    auto* acceptButton = new QPushButton(localized("好"));
    acceptButton->setDefault(true);
    auto* buttons = new QHBoxLayout;
    buttons->setSpacing(8);
    buttons->addStretch();
    for (auto* button : { cancelButton, acceptButton }) {
        button->setMinimumWidth(80);
        buttons->addWidget(button);
    }
    // The widgets were made without a parent; through the layout the dialog comes to own them.
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(margin, margin, margin, margin);
    layout->setSpacing(8);
    layout->addWidget(m_searchField);
    layout->addWidget(m_list);
    layout->addLayout(buttons);
    setMinimumSize(leastWidth, 200);
    resize(fittingWidth(width, *screen()), contentHeight);

    // A line that was copied elsewhere brings its end along.
    connect(m_searchField, &QLineEdit::textChanged, this,
        [this](const QString& text) { search(text.trimmed()); });
    connect(m_list, &QListView::doubleClicked, this, &ChooserPanel::accept);
    connect(acceptButton, &QPushButton::clicked, this, &ChooserPanel::accept);
    connect(cancelButton, &QPushButton::clicked, this, &QDialog::reject);
}

QList<int> ChooserPanel::selectedPositions() const
{
    QList<int> positions;
    for (const auto& index : m_list->selectionModel()->selectedIndexes())
        positions.append(m_items->position(index.row()));
    // Selected rows come in no certain order. `search` compares this list with others and searches
    // it by halves, which needs it sorted.
    std::ranges::sort(positions);
    return positions;
}

/// What the user has selected stays so while it is shown. When the search hides all of it, the
/// first item that was found is selected, so that Return chooses it.
void ChooserPanel::search(const QString& query)
{
    // Has to be read before the model is searched, because the reset drops the selection and gives
    // the rows other positions.
    auto selected = selectedPositions();
    // Exactly what the last search selected by itself is no choice of the user and isn't carried
    // on.
    if (selected == m_found)
        selected.clear();
    // What was hidden so far gets another chance to be shown. `m_hidden` is emptied here and
    // filled again below.
    selected += std::exchange(m_hidden, {});
    std::ranges::sort(selected);
    m_items->search(query);
    QItemSelection selection;
    QList<int> shown;
    for (int row = 0; row < m_items->rowCount() && !selected.isEmpty(); ++row) {
        const int position = m_items->position(row);
        if (!std::ranges::binary_search(selected, position))
            continue;
        selection.append(QItemSelectionRange(m_items->index(row)));
        shown.append(position);
    }
    // With 2, 5 and 9 selected and only 5 shown, 2 and 9 are kept as hidden. `shown` is sorted
    // like `selected`, as the difference requires, because rows follow the order of the items.
    // Where only one item can be chosen, a hidden choice is dropped instead.
    if (m_list->selectionMode() != QAbstractItemView::SingleSelection)
        std::ranges::set_difference(selected, shown, std::back_inserter(m_hidden));
    m_found.clear();
    // Without a query nothing is selected on the user's behalf.
    if (selection.isEmpty() && !query.isEmpty() && m_items->rowCount() > 0) {
        selection.append(QItemSelectionRange(m_items->index(0)));
        m_found = { m_items->position(0) };
    }
    m_nothingFound->setVisible(m_items->rowCount() == 0);
    if (selection.isEmpty())
        return;
    const auto first = selection.first().topLeft();
    // Moves only the current row, from which the arrow keys go on. `NoUpdate` leaves the selecting
    // to the next line, which can take several rows.
    m_list->selectionModel()->setCurrentIndex(first, QItemSelectionModel::NoUpdate);
    m_list->selectionModel()->select(selection, QItemSelectionModel::Select);
    m_list->scrollTo(first);
}

/// What a search still hides comes back first: the answer holds what the user sees.
void ChooserPanel::accept()
{
    if (m_hidden.isEmpty())
        return QDialog::accept();
    // An item that the search has selected is chosen now.
    m_found.clear();
    // The field's `textChanged` runs `search` at once, which selects the hidden items again and
    // takes them out of `m_hidden`. The dialog stays open, and the next accept can close it.
    m_searchField->clear();
}

/// Letters belong to the search wherever the keys go.
bool ChooserPanel::isForSearchField(const QKeyEvent& key) const
{
    const auto text = key.text();
    const bool isCommand = key.modifiers() & (Qt::ControlModifier | Qt::AltModifier);
    // Backspace is named because its text isn't printable. Space and combinations with Ctrl or Alt
    // stay with the list.
    return key.key() == Qt::Key_Backspace
        || (!text.isEmpty() && text.front().isPrint() && !text.front().isSpace() && !isCommand);
}

/// With Ctrl it adds to what the user has selected, and the search isn't the user.
void ChooserPanel::prepareClick(const QMouseEvent& click)
{
    // Runs before the list sees the click. If the search had selected item 4 and the user clicks
    // item 7 with Ctrl, only 7 is left selected.
    if (click.modifiers() & Qt::ControlModifier && selectedPositions() == m_found)
        m_list->clearSelection();
    m_found.clear();
    // A click without Ctrl starts a new choice, so hidden items no longer belong to it.
    if (!(click.modifiers() & Qt::ControlModifier))
        m_hidden.clear();
}

bool ChooserPanel::eventFilter(QObject* object, QEvent* event)
{
    // The press is only looked at; it still goes on to the list.
    if (event->type() == QEvent::MouseButtonPress && object == m_list->viewport())
        prepareClick(static_cast<QMouseEvent&>(*event));
    if (event->type() != QEvent::KeyPress)
        return QDialog::eventFilter(object, event);
    auto& key = static_cast<QKeyEvent&>(*event);
    // Whoever mistypes has not chosen nothing.
    const bool isReturn = key.key() == Qt::Key_Return || key.key() == Qt::Key_Enter;
    // Swallowed here, before Return can press the default button and close the dialog with an
    // empty answer.
    if (isReturn && !m_list->selectionModel()->hasSelection())
        return true;
    // Moving by keys inside the list is a new choice, as a plain click is.
    if (object == m_list && movesThroughList(key))
        m_hidden.clear();
    if (object == m_list && isForSearchField(key)) {
        // The focus moves along, so that the next letters reach the field directly.
        m_searchField->setFocus(Qt::OtherFocusReason);
        // Handed over by a direct call, which passes no event filters, so this one doesn't run
        // again for the same key.
        m_searchField->event(event);
        // Keeps the list from using the letter for its own search by first letters.
        return true;
    }
    return false;
}
