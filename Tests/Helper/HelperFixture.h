#pragma once

#include "Platform/Base/Processes/Administrator.h"
#include "Platform/Base/Values/Value.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <QProcess>
#include <thread>

class MessageListener;

/// A machine of its own for the real helper: system folders and an application bundle in one
/// folder, the administrator played by the test, and HelperClient in the application's place.
/// Needs root; the clients run as other users.
class HelperFixture {
public:
    /// Why it can't work here, empty when it can. A test skips itself with it.
    static QString obstacle();

    HelperFixture();
    ~HelperFixture();

    /// A path in the folder.
    QString path(const QString& name) const { return m_root + '/' + name; }
    QString application() const { return path("Tevolta Pro.app/Contents/Linux/Tevolta_Pro"); }
    QString bundledHelper() const;

    /// A folder in which this user may write.
    QString folderOf(uint user) const;

    /// What the administrator does: permits the installation, or answers this instead.
    void setAdministratorAnswer(std::optional<Administrator::Answer::Kind> answer);
    int questions() const { return m_questions; }
    /// Installs for this user without a question.
    Administrator::Answer install(uint user) const;
    /// Gives the helper in the bundle another build number of two digits.
    void setBundledBuild(const QByteArray& build);
    /// The processes of the installed helper.
    QList<int> helperProcesses() const;
    QString log() const;

    /// Starts a program of this user, the application unless another one is named.
    std::unique_ptr<QProcess> start(
        uint user, const QStringList& arguments, const QString& program = {}) const;
    /// The answers of a client in the order of its calls, when it has ended.
    static QList<Value> answers(QProcess& client);

private:
    void copy(const QString& source, const QString& destination) const;
    void playAdministrator(const MessageListener& listener);

    QString m_root;
    QByteArray m_build = "12";
    mutable std::mutex m_mutex;
    std::optional<Administrator::Answer::Kind> m_administratorAnswer;
    std::atomic<int> m_questions = 0;
    std::thread m_administrator;
};
