#pragma once

#include <QByteArray>
#include <QString>
#include <QStringList>

/// Small named values that a file carries. They belong to the item itself, links aren't followed;
/// failures are thrown as SystemError.
class ExtendedAttributes {
public:
    explicit ExtendedAttributes(const QString& path);

    QByteArray value(const QString& name) const;
    /// Creates or replaces it.
    void setValue(const QString& name, const QByteArray& value);
    void remove(const QString& name);
    QStringList names() const;

private:
    QByteArray m_path;
};
