#pragma once

#include <optional>
#include <QList>
#include <QString>

/// An entry beside the list of plugins: what is installed, what can be updated, and the store's
/// categories below a separator.
class PluginDisplayCategory {
public:
    enum Kind { Installed, Updatable, Separator, All, Image, Development, System, File, Other };

    PluginDisplayCategory(Kind kind)
        : m_kind(kind)
    {
    }
    /// Nothing for a text that names none.
    static std::optional<PluginDisplayCategory> fromRawValue(const QString& rawValue);
    static const QList<PluginDisplayCategory>& allCases();

    operator Kind() const { return m_kind; }
    /// The word that listings and manifests use.
    QString rawValue() const;
    QString displayName() const;
    /// A sign for text output; the separator has none.
    std::optional<QString> icon() const;
    /// The drawing for windows.
    QString symbol() const;
    bool isSeparator() const { return m_kind == Separator; }

private:
    Kind m_kind;
};
