#pragma once

#include "Platform/Base/Values/Value.h"

#include <QDialog>

class ChooserList;
class QLabel;
class QListView;
class SearchField;

/// A window with a list to search and pick from.
class ChooserPanel : public QDialog {
public:
    /// Items have a `text`, and perhaps a `subText` and an `icon`.
    ChooserPanel(const QString& title, const QString& placeholder, const Value::List& items,
        bool multiSelect, double width);

    /// The positions of the selected items among all, in their order.
    QList<int> selectedPositions() const;
    void accept() override;

protected:
    bool eventFilter(QObject* object, QEvent* event) override;

private:
    void search(const QString& query);
    void prepareClick(const QMouseEvent& click);
    bool isForSearchField(const QKeyEvent& key) const;

    SearchField* m_searchField;
    ChooserList* m_items;
    QListView* m_list;
    QLabel* m_nothingFound;
    /// The selection, if the search has made it.
    QList<int> m_found;
    /// Where several can be selected, those that come back when the search shows them again.
    QList<int> m_hidden;
};
