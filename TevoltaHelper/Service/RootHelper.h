#pragma once

#include "TevoltaHelper/Protocol/RootHelperProtocol.h"

class MessageSocket;

/// Carries out as root what the application asks for. One object serves all connections.
///
/// File operations run to their end before they return; launches, archives and downloads return
/// at once and reply from a thread of their own.
class RootHelper : public RootHelperProtocol {
public:
    /// The home folders of those whom the helper serves.
    using Homes = std::function<QStringList()>;
    explicit RootHelper(Homes homes = homesOfClients);

    /// Accepts connections on the helper's socket and never returns.
    void run();

    void listenerEndpoint(Reply<QString> reply) override;

    // Files: RootHelper+Files.cpp
    void copyItemAtPath(const QString& path, const QString& toPath, bool modifyDate,
        OwnerId ownerUID, OwnerId ownerGID, Reply<Outcome<void>> reply) override;
    void moveItemAtPath(const QString& path, const QString& toPath, bool modifyDate,
        OwnerId ownerUID, OwnerId ownerGID, Reply<Outcome<void>> reply) override;
    void createDirectoryAtPath(const QString& path, bool withIntermediateDirectories,
        OwnerId ownerUID, OwnerId ownerGID, Reply<Outcome<void>> reply) override;
    void removeItemAtPath(const QString& path, Reply<Outcome<void>> reply) override;
    void readDataAtPath(const QString& path, Reply<Outcome<QByteArray>> reply) override;
    void writeDataAtPath(
        const QString& path, const QByteArray& data, Reply<Outcome<void>> reply) override;
    void fileExistsAtPath(const QString& path, Reply<bool> reply) override;
    void listDirectoryAtPath(const QString& path, Reply<Outcome<QStringList>> reply) override;
    void createSymbolicLinkAtPath(
        const QString& path, const QString& destinationPath, Reply<Outcome<void>> reply) override;
    void readSymbolicLinkAtPath(const QString& path, Reply<Outcome<QString>> reply) override;
    void copyItemsAtPaths(const QStringList& paths, const QString& toDirectory, OwnerId ownerUID,
        OwnerId ownerGID, Reply<Outcome<void>> reply) override;
    void moveItemsAtPaths(const QStringList& paths, const QString& toDirectory, OwnerId ownerUID,
        OwnerId ownerGID, Reply<Outcome<void>> reply) override;

    // Search: RootHelper+Search.cpp
    void findFilesInDirectory(const QString& directory, std::optional<QString> namePattern,
        const QString& typeFilter, qint64 maxDepth, qint64 limit,
        Reply<Outcome<QStringList>> reply) override;

    // Attributes: RootHelper+Attributes.cpp
    void getFileAttributesAtPath(const QString& path, Reply<Outcome<Value>> reply) override;
    void setFilePermissionsAtPath(
        const QString& path, qint64 permissions, Reply<Outcome<void>> reply) override;
    void getExtendedAttributeAtPath(
        const QString& path, const QString& name, Reply<Outcome<QByteArray>> reply) override;
    void setExtendedAttributeAtPath(const QString& path, const QString& name,
        const QByteArray& value, Reply<Outcome<void>> reply) override;
    void listExtendedAttributesAtPath(
        const QString& path, Reply<Outcome<QStringList>> reply) override;
    void removeExtendedAttributeAtPath(
        const QString& path, const QString& name, Reply<Outcome<void>> reply) override;

    // Programs and tasks: RootHelper+Processes.cpp
    void launchAtPath(const QString& path, std::optional<QString> workingDirectory,
        std::optional<QStringList> arguments, std::optional<TextDictionary> environment,
        bool echoOutput, LaunchReply reply) override;
    void launchTaskWithTaskId(const QString& taskId, const QString& path,
        std::optional<QString> workingDirectory, std::optional<QStringList> arguments,
        std::optional<TextDictionary> environment, bool echoOutput, LaunchReply reply) override;
    void cancelTaskWithTaskId(const QString& taskId, Reply<> reply) override;

    // Archives and downloads: RootHelper+Archives.cpp
    void extractArchiveAtPath(const QString& path, const QString& destination,
        std::optional<QString> password, Reply<Outcome<bool>> reply) override;
    void compressArchiveWithSourcePath(const QString& sourcePath, const QString& toPath,
        std::optional<QString> password, Reply<Outcome<bool>> reply) override;
    void listArchiveAtPath(const QString& path, std::optional<QString> password,
        Reply<Outcome<QStringList>> reply) override;
    void downloadFileFromURL(const QString& url, const QString& toPath,
        std::optional<TextDictionary> headers, Reply<Outcome<bool>> reply) override;

private:
    static QStringList homesOfClients();
    /// Throws when one of the items is to stay. Root itself could take the folders of all users.
    void refusePlaces(const QStringList& paths) const;

    /// The programs that can be cancelled.
    struct RunningTasks;

    void acceptConnection(std::shared_ptr<MessageSocket> connection);

    const Homes m_homes;
    const std::shared_ptr<RunningTasks> m_tasks;
};
