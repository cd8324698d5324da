#pragma once

#include <functional>
#include <optional>
#include <QStringList>

/// Where a script lies while it runs, beside the wrapper that starts it. Many scripts begin with
/// `cd "$(dirname "$0")"`. What they put there belongs to the user.
class ScriptFolder {
public:
    /// The shell text that starts the script at this path.
    using WrapperOf = std::function<QString(const QString& script)>;
    /// Of a script that has just run as root the helper can move what only root may.
    enum class Helper { Asked, LeftAlone };

    /// A new one, where no other user may plant or read anything: root may run its files.
    static ScriptFolder make(const QString& script, const WrapperOf& wrapperOf);
    /// Those in the container, also of scripts that the program has left behind when it ended.
    static QList<ScriptFolder> all();
    /// Does the path lead to a file that was written here?
    static bool holds(const QString& path);

    QString wrapper() const;
    /// Is there still a process of the script, such as what it has left by `(…) &`?
    bool isInUse() const;
    void waitForEnd() const;

    /// Answers whether nothing of use is left.
    bool bringAllOut(const QString& target, Helper helper) const;
    /// Whoever quit before the end of a script was told that it goes on. What it has left then
    /// goes to the home folder.
    static void bringOutOfEnded(const QList<ScriptFolder>& folders);
    void remove() const;

private:
    explicit ScriptFolder(QString path);
    static ScriptFolder make(
        const QString& parent, const QString& script, const WrapperOf& wrapperOf);
    std::optional<qint64> process() const;

    QString m_path;
};
