/*
 * Keeps the words, titles and signs of the categories in one table and looks them up by position.
 * The number of a `Kind` is the index of its row, so a new case needs its row at the same place,
 * and an entry in `allCases` too.
 */
#include "Core/PluginHost/PluginDisplayCategory.h"

#include "Platform/Base/Localized.h"

#include <algorithm>
#include <array>

namespace {

struct Row {
    const char* rawValue;
    const char* title;
    const char* icon;
    const char* symbol;
};

/// In the order of the cases.
constexpr std::array<Row, 9> rows { {
    { "installed", "已安装", "📦", "puzzlepiece.extension" },
    { "updatable", "可更新", "🔄", "arrow.triangle.2.circlepath" },
    { "separator", "", "", "" },
    { "all", "全部", "🌐", "square.and.arrow.down" },
    { "image", "图片", "🖼️", "photo" },
    { "development", "开发", "💻", "chevron.left.forwardslash.chevron.right" },
    { "system", "系统", "⚙️", "gearshape" },
    { "file", "文件", "📁", "folder" },
    { "other", "其他", "📦", "archivebox" },
} };

}

std::optional<PluginDisplayCategory> PluginDisplayCategory::fromRawValue(const QString& rawValue)
{
    // The position found becomes the kind: "image" is in row 4, and `Image` has the number 4. The
    // comparison is exact, so "Image" finds nothing.
    const auto row = std::ranges::find(rows, rawValue, &Row::rawValue);
    return row == rows.end() ? std::nullopt
                             : std::optional(PluginDisplayCategory(Kind(row - rows.begin())));
}

const QList<PluginDisplayCategory>& PluginDisplayCategory::allCases()
{
    // Created at the first call and deliberately not deleted, so it stays valid for code that runs
    // while the program's statics are destroyed.
    static const auto* cases = new QList<PluginDisplayCategory> { Installed, Updatable, Separator,
        All, Image, Development, System, File, Other };
    return *cases;
}

QString PluginDisplayCategory::rawValue() const { return rows[m_kind].rawValue; }

QString PluginDisplayCategory::displayName() const
{
    // The separator's title is empty, so there is nothing to look up a translation for.
    return isSeparator() ? QString() : localized(rows[m_kind].title);
}

std::optional<QString> PluginDisplayCategory::icon() const
{
    return isSeparator() ? std::nullopt : std::optional(QString::fromUtf8(rows[m_kind].icon));
}

QString PluginDisplayCategory::symbol() const { return rows[m_kind].symbol; }
