#pragma once

#include <QByteArray>
#include <QString>
#include <QStringList>

/// Small named values that a file carries. Failures are thrown as SystemError.
class ExtendedAttributes {
public:
    /// Whose values count when the path ends in a link.
    enum class Links { Themselves, Followed };
    explicit ExtendedAttributes(const QString& path, Links links = Links::Themselves);

    QByteArray value(const QString& name) const;
    /// Creates or replaces it.
    void setValue(const QString& name, const QByteArray& value);
    void remove(const QString& name);
    QStringList names() const;

private:
    QByteArray m_path;
    Links m_links;
};
