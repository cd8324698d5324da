/*
 * Shows a searchable dialog of the installed applications and answers the desktop file of the one
 * chosen. ApplicationPanel::choose hands over to the shared presenter, which opens a Window around
 * an ApplicationList that is filled once from the sorted entries. The current row of the list
 * decides everything: searching and clicking move it, the accept button is enabled by it, and
 * chosen() reads the path out of it. The finished signal then brings that path, or nothing, to the
 * completion.
 */
#include "Platform/Desktop/Dialogs/ApplicationPanel.h"

#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Dialogs/SearchedList.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Look/SymbolIcon.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/WindowPlaces.h"
#include "Platform/Images/ApplicationIcon.h"

#include <algorithm>
#include <QDialog>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QStyledItemDelegate>
#include <QVBoxLayout>

namespace {

constexpr int rowHeight = 32;
constexpr int twoLinesHeight = 44;
constexpr int pathRole = Qt::UserRole;
/// What a search looks through: the name, and those that others may know.
constexpr int namesRole = Qt::UserRole + 1;

// Those hidden in menus are left out. The sort is stable, so entries with equal names keep the
// order in which they came.
QList<DesktopEntry> shownEntries()
{
    auto entries = DesktopEntries::all();
    entries.removeIf([](const DesktopEntry& entry) { return entry.isHiddenInMenus; });
    std::ranges::stable_sort(entries, [](const DesktopEntry& first, const DesktopEntry& second) {
        return first.localizedName.localeAwareCompare(second.localizedName) < 0;
    });
    return entries;
}

/// Keeps the names below each other, whatever sizes the icons come in.
class Rows : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

protected:
    // The base class shrinks the decoration size to that of a smaller icon: with one of 16 pixels
    // the name would begin 8 further left than beside one of 24. Putting back the size that the
    // view has set keeps the column.
    void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const override
    {
        const auto iconSize = option->decorationSize;
        QStyledItemDelegate::initStyleOption(option, index);
        option->decorationSize = iconSize;
    }
};

class ApplicationList : public QListWidget {
public:
    ApplicationList()
    {
        setIconSize({ 24, 24 });
        // A view doesn't own its delegate, so the list is made its parent.
        setItemDelegate(new Rows(this));
        setTextElideMode(Qt::ElideMiddle);
        setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        // Then its frame is that of a field.
        viewport()->setAutoFillBackground(false);
        setViewportMargins(3, 3, 3, 3);
        const auto entries = shownEntries();
        for (const auto& entry : entries) {
            const auto icon = applicationIcon(entry);
            auto* item = new QListWidgetItem(icon.availableSizes().isEmpty()
                    ? symbolIcon("macwindow", SystemColor::SecondaryLabel)
                    : icon,
                entry.localizedName, this);
            item->setSizeHint({ 0, rowHeight });
            const auto place = abbreviatingWithTilde(entry.path);
            item->setToolTip(PlainText::toolTip(place));
            // The count includes the entry itself, so above 1 means that another shares the name.
            // Of two called "Files" both get their path as a second line, and 44 pixels instead of
            // 32.
            if (std::ranges::count(entries, entry.localizedName, &DesktopEntry::localizedName)
                > 1) {
                item->setText(entry.localizedName + '\n' + place);
                item->setSizeHint({ 0, twoLinesHeight });
            }
            item->setData(pathRole, entry.path);
            // Of "org.gnome.Nautilus" the end: the rest is that of many.
            const auto idName = entry.shortId().section('.', -1);
            item->setData(namesRole, entry.localizedName + '\n' + entry.name + '\n' + idName);
        }
    }
};

class Window : public QDialog {
public:
    Window(const ApplicationPanel& panel, QWidget* owner)
        : QDialog(owner)
        , m_search(new QLineEdit)
        , m_list(new ApplicationList)
        , m_nothingFound(makeNothingFound(*m_list))
        , m_acceptButton(new QPushButton(localized("确定")))
    {
        setWindowTitle(PlainText::windowTitle(panel.title));
        setMinimumSize(320, 300);
        resize(420, 480);
        WindowPlaces::keepSize(*this, "applications");
        m_search->setPlaceholderText(localized("搜索应用…"));
        m_search->setClearButtonEnabled(true);
        m_search->addAction(
            symbolIcon("magnifyingglass", SystemColor::SecondaryLabel), QLineEdit::LeadingPosition);
        m_search->setAccessibleName(localized("搜索应用…"));
        m_list->setAccessibleName(panel.title);
        m_acceptButton->setDefault(true);
        auto* cancelButton = new QPushButton(localized("取消"));

        auto* buttons = new QHBoxLayout;
        buttons->setSpacing(8);
        buttons->addStretch();
        buttons->addWidget(cancelButton);
        buttons->addWidget(m_acceptButton);
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins(20, 20, 20, 20);
        layout->setSpacing(10);
        layout->addWidget(m_search);
        layout->addWidget(m_list);
        layout->addLayout(buttons);

        sendArrowKeys(*m_search, *m_list);
        connect(m_search, &QLineEdit::textChanged, this, &Window::search);
        connect(m_list, &QListWidget::itemDoubleClicked, this, &QDialog::accept);
        connect(m_list, &QListWidget::currentItemChanged, this, &Window::updateButton);
        connect(m_acceptButton, &QPushButton::clicked, this, &QDialog::accept);
        connect(cancelButton, &QPushButton::clicked, this, &QDialog::reject);
        // No signal has come yet, and without a current row there is nothing to accept.
        updateButton();
    }

    std::optional<QString> chosen() const
    {
        const auto* item = m_list->currentItem();
        return item ? std::optional(item->data(pathRole).toString()) : std::nullopt;
    }

private:
    /// Return then takes the first that fits, rather by the name that it shows than by another:
    /// several programs may begin with that of a file manager.
    void search(const QString& text)
    {
        // The row to select. If row 0 fits only by a name that isn't shown, and rows 1 and 2 by
        // the shown one, this is first 0, then 1, and stays 1. The path below equal names doesn't
        // count as shown name, so only the first line is compared.
        QListWidgetItem* first = nullptr;
        const auto isCalledSo = [&](const QListWidgetItem* item) {
            return containsWords(item->text().section('\n', 0, 0), text);
        };
        for (int row = 0; row < m_list->count(); ++row) {
            auto* item = m_list->item(row);
            const auto fits = containsWords(item->data(namesRole).toString(), text);
            item->setHidden(!fits);
            if (fits && (!first || (isCalledSo(item) && !isCalledSo(first))))
                first = item;
        }
        m_nothingFound->setVisible(!first);
        // A search without words leaves no row current. Nor does one that finds nothing: otherwise
        // the row chosen before would stay current while hidden, and Return would take it.
        m_list->setCurrentItem(text.trimmed().isEmpty() ? nullptr : first);
    }

    void updateButton() { m_acceptButton->setEnabled(m_list->currentItem()); }

    QLineEdit* m_search;
    // Has to stay declared before m_nothingFound, which is made from it: members are initialised
    // in this order.
    QListWidget* m_list;
    QLabel* m_nothingFound;
    QPushButton* m_acceptButton;
};

class WindowPresenter : public ApplicationPanelPresenter {
public:
    void present(const ApplicationPanel& panel, QWidget* owner,
        ApplicationPanel::Completion completion) override
    {
        auto* window = new Window(panel, owner);
        window->setAttribute(Qt::WA_DeleteOnClose);
        // The window is also the context of the connection. When the owner goes, it deletes this
        // child, and the completion is never called. On closing, the window is deleted only after
        // this signal, so chosen() can still read the list.
        QObject::connect(window, &QDialog::finished, window, [window, completion](int result) {
            completion(result == QDialog::Accepted ? window->chosen() : std::nullopt);
        });
        DesktopWindows::openPanel(*window, owner);
    }
};

}

void ApplicationPanel::choose(QWidget* owner, Completion completion) const
{
    ApplicationPanelPresenter::shared().present(*this, owner, std::move(completion));
}

ApplicationPanelPresenter& ApplicationPanelPresenter::real()
{
    static auto* presenter = new WindowPresenter;
    return *presenter;
}
