/*
 * Keeps all items unchanged and beside them the positions of those that match. The constructor
 * prepares the strings once, including one made for comparing, so `search` only has to rebuild
 * `m_positions`. `data` finds the item of a row through these positions, and icons are looked up
 * when a view first asks for them.
 */
#include "Core/UI/ChooserList.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/Values/ComposedText.h"
#include "Platform/Base/Values/SearchedText.h"
#include "Platform/Base/Values/WrittenText.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Look/SymbolIcon.h"
#include "Platform/Images/Pictures.h"

namespace {

QIcon desktopIcon(const QString& name)
{
    // Names, no paths.
    if (name.contains('/'))
        return {};
    constexpr int anySize = 24;
    // Asked for a picture first only to learn whether there is one; the icon theme is the second
    // choice.
    return Pictures::image(name, anySize).isNull() ? QIcon::fromTheme(name) : Pictures::icon(name);
}

QIcon findIcon(const QString& name)
{
    if (name.startsWith("sf:"))
        return symbolIcon(name.mid(3));
    if (name.isEmpty())
        return {};
    const auto icon = desktopIcon(name);
    if (icon.isNull())
        Log::warning("[ChooserList] No icon '", name, "'");
    return icon;
}

}

ChooserList::ChooserList(const Value::List& items, QObject* parent)
    : QAbstractListModel(parent)
{
    // Years, sizes and the like come as numbers.
    const auto text = [](const Value& value) { return writtenText(value).value_or(QString()); };
    for (const auto& item : items) {
        const auto title = composed(text(item["text"]));
        const auto subText = composed(text(item["subText"]));
        // Both lines go into one string, so a query may match either of them.
        m_items.append({ title, subText, text(item["icon"]), searched(title + '\n' + subText) });
    }
    // Fills `m_positions`, without which the model has no rows.
    search({});
}

void ChooserList::search(const QString& query)
{
    // The query has to take the same form as the items' `searched`, or the two can't be compared.
    const auto text = searched(query);
    // After a reset views have lost their selection and current row; the caller has to restore
    // them.
    beginResetModel();
    m_positions.clear();
    for (int position = 0; position < m_items.size(); ++position) {
        if (m_items[position].searched.contains(text))
            m_positions.append(position);
    }
    endResetModel();
}

int ChooserList::rowCount(const QModelIndex& parent) const
{
    return parent.isValid() ? 0 : int(m_positions.size());
}

QVariant ChooserList::data(const QModelIndex& index, int role) const
{
    const auto& item = m_items[position(index.row())];
    switch (role) {
    case Qt::DisplayRole: return item.text;
    case SubTextRole: return item.subText;
    case Qt::DecorationRole: return icon(item.icon);
    case Qt::AccessibleDescriptionRole: return item.subText;
    // The row has no room for long ones.
    case Qt::ToolTipRole:
        return PlainText::toolTip(
            QStringList { PlainText::onOneLine(item.text), PlainText::onOneLine(item.subText) }
                .join('\n')
                .trimmed());
    default: return {};
    }
}

QIcon ChooserList::icon(const QString& name) const
{
    const auto known = m_icons.constFind(name);
    // Null icons are kept too, so a missing one is looked for and logged once per name.
    return known == m_icons.constEnd() ? *m_icons.insert(name, findIcon(name)) : *known;
}
