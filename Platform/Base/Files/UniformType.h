#pragma once

#include <optional>
#include <QString>
#include <QStringList>

/// A type of data by its identifier, such as "public.png". What has no identifier of its own in our
/// table gets one that begins with "dyn." and holds its MIME type or extension.
class UniformType {
public:
    /// Without the dot; nothing for an empty one.
    static std::optional<UniformType> ofExtension(const QString& extension);
    static std::optional<UniformType> ofMimeType(const QString& mimeType);
    /// Nothing when no type has it.
    static std::optional<UniformType> withIdentifier(const QString& identifier);
    /// Looks into the file when its name doesn't tell. Nothing for pipes and devices; throws a
    /// FileError when nothing lies there.
    static std::optional<UniformType> ofFile(const QString& path);
    /// The same by the name alone.
    static UniformType ofFileName(const QString& name);

    static UniformType folder() { return UniformType("public.folder"); }

    const QString& identifier() const { return m_identifier; }
    /// The preferred one; empty without any.
    QString extension() const;
    QString mimeType() const;
    /// In the user's language; empty when nobody has described it.
    QString description() const;
    /// This type, then all that it conforms to.
    QStringList tree() const;

private:
    explicit UniformType(QString identifier)
        : m_identifier(std::move(identifier))
    {
    }

    QStringList parents() const;

    QString m_identifier;
};
