#include "Core/Actions/DisplayRules.h"

#include "Core/Data/MenuContext.h"
#include "Core/Data/MenuItem.h"
#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/Extension.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Base/Values/ComposedText.h"
#include "Platform/Base/Values/RegularExpression.h"

#include <vector>

namespace {

/// What a rule asks of the selected items of one kind.
struct Rule {
    QString matchType;
    std::optional<QStringList> patterns;
    bool executableOnly;
    int minimum;
    int maximum;
};

/// Tests names against the patterns of a rule.
class NameFilter {
public:
    explicit NameFilter(const Rule& rule)
    {
        if (!rule.patterns || rule.patterns->isEmpty())
            return;
        if (rule.matchType == MatchType::extension) {
            m_kind = Kind::Extension;
            for (const auto& pattern : *rule.patterns)
                m_endings.append('.' + MenuItem::normalizeExtension(pattern));
        } else if (rule.matchType == MatchType::regex) {
            m_kind = Kind::Expression;
            for (const auto& pattern : *rule.patterns) {
                if (auto expression = RegularExpression::compile(composed(pattern)))
                    m_expressions.push_back(std::move(*expression));
            }
        }
    }

    bool passes(QStringView name)
    {
        switch (m_kind) {
        case Kind::Everything: return true;
        case Kind::Extension:
            return std::ranges::any_of(
                m_endings, [&](const QString& ending) { return hasEnding(name, ending); });
        case Kind::Expression: return matchesExpression(composed(name.toString()));
        }
        Q_UNREACHABLE();
    }

private:
    enum class Kind { Everything, Extension, Expression };

    static bool hasEnding(QStringView name, const QString& ending)
    {
        if (ending == ".")
            return extensionStart(name) == name.size();
        return name.size() > ending.size() && name.endsWith(ending, Qt::CaseInsensitive);
    }

    bool matchesExpression(const QString& name)
    {
        for (auto expression = m_expressions.begin(); expression != m_expressions.end();) {
            const auto isFound = expression->isFoundIn(name);
            if (isFound == true)
                return true;
            // A pattern that takes too long is passed over for the rest of the selection.
            expression = isFound ? std::next(expression) : m_expressions.erase(expression);
        }
        return false;
    }

    Kind m_kind = Kind::Everything;
    QStringList m_endings;
    std::vector<RegularExpression> m_expressions;
};

bool hasExecuteBit(const QString& path)
{
    constexpr int executable = 0111;
    auto item = Files::attributes(path);
    if (item && item->type == FileAttributes::Type::Link)
        item = Files::attributes(behindLinks(path));
    // One that leads nowhere is still a link, and these have all rights.
    return item && item->type != FileAttributes::Type::Link
        && (item->permissions & executable) != 0;
}

bool matches(const QStringList& paths, const Rule& rule)
{
    NameFilter filter(rule);
    // Thousands of files may be selected, and every item of the menu has its rule: counting ends as
    // soon as the answer is certain.
    const auto isCertain = [&rule](int count) {
        return rule.maximum > 0 ? count > rule.maximum : count > 0 && count >= rule.minimum;
    };
    int count = 0;
    for (const auto& path : paths) {
        const auto name = QStringView(path).sliced(path.lastIndexOf('/') + 1);
        // Patterns first: looking at a file's mode costs far more.
        if (filter.passes(name) && (!rule.executableOnly || hasExecuteBit(path)))
            ++count;
        if (isCertain(count))
            break;
    }
    return count > 0 && (rule.minimum <= 0 || count >= rule.minimum)
        && (rule.maximum <= 0 || count <= rule.maximum);
}

/// The same for rules that look at the files. Every other menu waits for it, too.
bool matchInTime(const QStringList& paths, const Rule& rule)
{
    constexpr auto longestLook = std::chrono::milliseconds(300);
    return answerWithin(longestLook, [=] { return matches(paths, rule); }).value_or(false);
}

bool filesMatch(const MenuItem& item, const MenuContext& context)
{
    const Rule rule { item.fileMatchType, item.fileMatchPatternList(), item.fileExecutableOnly,
        item.minFiles, item.maxFiles };
    return rule.executableOnly ? matchInTime(context.files, rule) : matches(context.files, rule);
}

bool foldersMatch(const MenuItem& item, const MenuContext& context)
{
    return matches(context.folders,
        { item.folderMatchType, item.folderMatchPatternList(), false, item.minFolders,
            item.maxFolders });
}

}

bool isShownFor(const MenuItem& item, const MenuContext& context)
{
    // Neither flag means "always", the empty background of a folder included.
    if (!item.showOnFiles && !item.showOnFolders)
        return true;
    return (item.showOnFiles && filesMatch(item, context))
        || (item.showOnFolders && foldersMatch(item, context));
}
