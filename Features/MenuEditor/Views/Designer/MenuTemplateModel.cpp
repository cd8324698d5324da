/*
 * Builds a tree of rows from the library's groups and answers Qt's model calls out of it. reload()
 * replaces the whole tree, and each index carries a bare pointer to its row, so an index must not
 * be kept beyond the next reload. What a row shows, how tall it is and whether it can be dragged
 * depends on the type its record holds: std::visit picks the matching overload.
 */
#include "Features/MenuEditor/Views/Designer/MenuTemplateModel.h"

#include "Features/MenuEditor/ViewModels/MenuTemplateViewModel.h"
#include "Features/MenuEditor/Views/Designer/MenuTemplateCells.h"
#include "Features/MenuEditor/Views/DragPayload.h"

#include <QMimeData>

namespace {

using Record = MenuTemplateModel::Record;
using Template = MenuTemplateModel::Template;

OutlineCell outlineCell(std::monostate) { return {}; }
// Inside this namespace the plain name would find only the overloads here, hence the `::`. The
// pointer is dereferenced unchecked, so a row must never hold a null template.
OutlineCell outlineCell(const Template& menuTemplate) { return ::outlineCell(*menuTemplate); }

int height(std::monostate) { return 0; }
int height(MenuGroup) { return 28; }
int height(const PluginSubGroup&) { return 26; }
int height(const Template&) { return 24; }

Qt::ItemFlags flags(std::monostate) { return Qt::NoItemFlags; }
Qt::ItemFlags flags(MenuGroup) { return Qt::ItemIsEnabled | Qt::ItemIsDragEnabled; }
Qt::ItemFlags flags(const PluginSubGroup&) { return Qt::ItemIsEnabled; }
Qt::ItemFlags flags(const Template&)
{
    return Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemIsDragEnabled
        | Qt::ItemNeverHasChildren;
}

// Plugins have no line, nor do templates without an id, although the flags of the latter allow
// dragging.
std::optional<QString> dragLine(const Record& record)
{
    if (const auto* group = std::get_if<MenuGroup>(&record))
        return DragPayload::ofGroup(*group);
    const auto* menuTemplate = std::get_if<Template>(&record);
    return menuTemplate && (*menuTemplate)->id
        ? std::optional(DragPayload::ofTemplate(*(*menuTemplate)->id))
        : std::nullopt;
}

}

struct MenuTemplateModel::Row {
    Record record {};
    const Row* parent = nullptr;
    int position = 0;
    // Held by pointer, so that a row stays at its address while the vector grows; its children and
    // the indexes point to it.
    std::vector<std::unique_ptr<Row>> children {};

    Row& add(const Record& child)
    {
        // The size is read before the row is appended, so the first child gets position 0 and the
        // third 2.
        return *children.emplace_back(new Row { child, this, int(children.size()) });
    }
    void add(const MenuTemplateManager::Templates& templates)
    {
        for (const auto& menuTemplate : templates)
            add(Record(menuTemplate));
    }
};

MenuTemplateModel::MenuTemplateModel(QObject* parent)
    : QAbstractItemModel(parent)
    , m_root(std::make_unique<Row>())
{
}

MenuTemplateModel::~MenuTemplateModel() = default;

void MenuTemplateModel::reload(const MenuTemplateViewModel& library, MenuDisplayType menu)
{
    // The old rows are freed between the begin and the end of the reset, which tells the views to
    // drop the indexes that point to them.
    beginResetModel();
    m_root = std::make_unique<Row>();
    const auto grouping = library.groupedMenus();
    for (auto group = grouping.begin(); group != grouping.end(); ++group) {
        const auto templates = fitting(group.value(), menu);
        if (templates.isEmpty())
            continue;
        auto& row = m_root->add(group.key());
        // Other groups hold their templates directly. Here they go one level deeper, below their
        // plugin, and `templates` has only decided whether the group appears.
        if (group.key() != MenuGroup::plugins) {
            row.add(templates);
            continue;
        }
        for (const auto& plugin : library.pluginSubGroups()) {
            const auto itsTemplates = fitting(plugin.templates, menu);
            if (!itsTemplates.isEmpty())
                row.add(Record(plugin)).add(itsTemplates);
        }
    }
    endResetModel();
}

MenuTemplateModel::Record MenuTemplateModel::record(const QModelIndex& row) const
{
    return rowAt(row).record;
}

MenuTemplateModel::Template MenuTemplateModel::menuTemplate(const QModelIndex& row) const
{
    const auto* menuTemplate = std::get_if<Template>(&rowAt(row).record);
    return menuTemplate ? *menuTemplate : nullptr;
}

QModelIndex MenuTemplateModel::index(int row, int column, const QModelIndex& parent) const
{
    const auto& siblings = rowAt(parent).children;
    return column == 0 && row >= 0 && size_t(row) < siblings.size()
        ? createIndex(row, 0, siblings[row].get())
        : QModelIndex();
}

QModelIndex MenuTemplateModel::parent(const QModelIndex& row) const
{
    const auto* parent = row.isValid() ? rowAt(row).parent : nullptr;
    // Qt knows the top level as the invalid index, so the root must not be handed out as a parent.
    return parent && parent != m_root.get() ? createIndex(parent->position, 0, parent)
                                            : QModelIndex();
}

int MenuTemplateModel::rowCount(const QModelIndex& parent) const
{
    return int(rowAt(parent).children.size());
}

QVariant MenuTemplateModel::data(const QModelIndex& row, int role) const
{
    return std::visit(
        [role](const auto& record) -> QVariant {
            switch (role) {
            case Qt::DisplayRole: return outlineCell(record).title;
            case OutlineCell::role: return QVariant::fromValue(outlineCell(record));
            case Qt::SizeHintRole: return QSize(0, height(record));
            default: return {};
            }
        },
        rowAt(row).record);
}

Qt::ItemFlags MenuTemplateModel::flags(const QModelIndex& row) const
{
    // Without the `::` the name would find this member function instead of the overloads above.
    return std::visit([](const auto& record) { return ::flags(record); }, rowAt(row).record);
}

QMimeData* MenuTemplateModel::mimeData(const QModelIndexList& rows) const
{
    QStringList lines;
    for (const auto& row : rows) {
        // When no row has a line, the list stays empty and the payload is null.
        if (const auto line = dragLine(rowAt(row).record))
            lines.append(*line);
    }
    return DragPayload::mimeData(lines);
}

const MenuTemplateModel::Row& MenuTemplateModel::rowAt(const QModelIndex& row) const
{
    // The invalid index stands for the root, whose children are the groups. Its record is the
    // empty one, which gives no text, no height and no flags.
    return row.isValid() ? *static_cast<const Row*>(row.internalPointer()) : *m_root;
}
