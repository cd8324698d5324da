#pragma once

#include <QString>
#include <QTemporaryDir>

/// A fresh container folder for one test; every service and child process uses it.
class TestContainer {
public:
    TestContainer();
    ~TestContainer();

    QString path() const { return m_folder.path(); }
    /// The path of something in it.
    QString path(const QString& name) const { return m_folder.filePath(name); }

private:
    QTemporaryDir m_folder;
    QByteArray m_previous;
};
