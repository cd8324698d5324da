#pragma once

#include <QList>
#include <QString>

/// Reads which pages a plugin wants: "1, 3, 5-7". What means no page of the document is passed
/// over.
class PageSelection {
public:
    PageSelection(const QString& text, int pageCount);

    /// One for each part of the text, in order.
    const QList<QList<int>>& groups() const { return m_groups; }
    QList<int> pages() const;

private:
    QList<QList<int>> m_groups;
};
