#include "Features/PluginManager/Controllers/PluginTableModel.h"

#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Look/PlainText.h"

#include <algorithm>
#include <QFontMetrics>

namespace {

constexpr double smallText = 11;
constexpr double statusSign = 8;

PluginCell nameCell(const PluginDisplayItem& item)
{
    const bool isCompatible = item.isCompatible();
    const SystemColor faint = SystemColor::TertiaryLabel;
    return {
        .title
        = { item.localizedName(), isCompatible ? SystemColor::Label : faint, 13, QFont::DemiBold },
        .detail = { isCompatible ? item.localizedDescription().value_or(QString()).simplified()
                                 : localized("需要更新应用才能使用此插件"),
            isCompatible ? SystemColor::SecondaryLabel : faint, smallText },
        .isStacked = true,
    };
}

QString statusText(PluginInstallationStatus status, bool isResident)
{
    const auto text = displayText(status);
    return isResident ? text + " · " + localized("常驻") : text;
}

PluginCell statusCell(const PluginDisplayItem& item)
{
    if (!item.isCompatible())
        return { .symbol = { QStringLiteral("⚠"), SystemColor::Red, smallText },
            .title = { localized("不兼容"), SystemColor::Red, smallText } };
    const auto status = item.installationStatus();
    return { .symbol = { symbol(status), color(status), statusSign },
        .title = { statusText(status, item.isResident()), color(status), smallText } };
}

PluginCell versionCell(const PluginDisplayItem& item)
{
    PluginCell cell { .title = { item.version } };
    if (item.updateInfo && item.updateInfo->hasUpdate())
        cell.detail = { "→ " + item.updateInfo->latestVersion, SystemColor::Orange, smallText };
    return cell;
}

}

void PluginTableModel::setItems(const PluginListViewModel::Items& items)
{
    beginResetModel();
    m_items = items;
    endResetModel();
}

int PluginTableModel::rowOf(const PluginListViewModel::Item& item) const
{
    // A store may list a plugin twice.
    if (const auto row = m_items.indexOf(item); row >= 0)
        return int(row);
    const auto same = std::ranges::find(m_items, item->id, &PluginDisplayItem::id);
    return same == m_items.end() ? -1 : int(same - m_items.begin());
}

int PluginTableModel::rowCount(const QModelIndex& parent) const
{
    return parent.isValid() ? 0 : int(m_items.size());
}

int PluginTableModel::columnCount(const QModelIndex&) const { return ColumnCount; }

QVariant PluginTableModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (orientation != Qt::Horizontal || role != Qt::DisplayRole)
        return {};
    switch (section) {
    case Name: return localized("名称");
    case Status: return localized("状态");
    case Version: return localized("版本");
    case Author: return localized("作者");
    default: return {};
    }
}

QVariant PluginTableModel::data(const QModelIndex& index, int role) const
{
    if (role != Qt::DisplayRole && role != Qt::ToolTipRole && role != PluginCell::role)
        return {};
    const auto cell = PluginTableModel::cell(*m_items[index.row()], index.column());
    if (role == PluginCell::role)
        return QVariant::fromValue(cell);
    QStringList texts { cell.title.text, cell.detail.text };
    texts.removeAll({});
    const auto text = texts.join(cell.isStacked && role == Qt::ToolTipRole ? "\n" : " ");
    return role == Qt::ToolTipRole ? PlainText::toolTip(text) : text;
}

PluginCell PluginTableModel::cell(const PluginDisplayItem& item, int column)
{
    switch (column) {
    case Name: return nameCell(item);
    case Status: return statusCell(item);
    case Version: return versionCell(item);
    case Author: return { .title = { item.author.value_or("-") } };
    default: return {};
    }
}

int PluginTableModel::widestStatus(const QFontMetrics& metrics)
{
    using Status = PluginInstallationStatus;
    int widest = metrics.horizontalAdvance(displayText(Status::NotInstalled));
    for (const auto status :
        { Status::Installed, Status::InstalledAndDisabled, Status::UpdateAvailable })
        widest
            = std::max(widest, metrics.horizontalAdvance(statusText(status, /*isResident*/ true)));
    return widest;
}
