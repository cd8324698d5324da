#pragma once

#include "Platform/Base/Queues/Outcome.h"
#include "Platform/Base/Values/Value.h"

#include <functional>
#include <optional>
#include <QMap>
#include <QStringList>

/// What the privileged helper does as root when the application asks. The application holds a
/// remote object of this kind, the helper the one that works.
///
/// Each function is named after the first part of its selector, returns at once for the caller
/// and calls its reply exactly once. When the link to the helper breaks, the remote object calls
/// its error handler instead. Replies arrive on background threads, in the order in which the
/// work ends.
class RootHelperProtocol {
public:
    virtual ~RootHelperProtocol() = default;

    template <class... Values> using Reply = std::function<void(Values...)>;
    /// Absent: that id of the item stays as it is.
    using OwnerId = std::optional<quint32>;
    using TextDictionary = QMap<QString, QString>;
    /// Exit code, standard output, standard error.
    using LaunchReply = Reply<qint64, std::optional<QString>, std::optional<QString>>;

    virtual void listenerEndpoint(Reply<QString> reply) = 0;

    virtual void copyItemAtPath(const QString& path, const QString& toPath, bool modifyDate,
        OwnerId ownerUID, OwnerId ownerGID, Reply<Outcome<void>> reply)
        = 0;
    virtual void moveItemAtPath(const QString& path, const QString& toPath, bool modifyDate,
        OwnerId ownerUID, OwnerId ownerGID, Reply<Outcome<void>> reply)
        = 0;
    virtual void createDirectoryAtPath(const QString& path, bool withIntermediateDirectories,
        OwnerId ownerUID, OwnerId ownerGID, Reply<Outcome<void>> reply)
        = 0;
    virtual void removeItemAtPath(const QString& path, Reply<Outcome<void>> reply) = 0;

    virtual void launchAtPath(const QString& path, std::optional<QString> workingDirectory,
        std::optional<QStringList> arguments, std::optional<TextDictionary> environment,
        bool echoOutput, LaunchReply reply)
        = 0;
    virtual void launchTaskWithTaskId(const QString& taskId, const QString& path,
        std::optional<QString> workingDirectory, std::optional<QStringList> arguments,
        std::optional<TextDictionary> environment, bool echoOutput, LaunchReply reply)
        = 0;
    /// Also ends a copy, move or deletion, whose id is its target, or the item to delete. These
    /// then fail with ECANCELED.
    virtual void cancelTaskWithTaskId(const QString& taskId, Reply<> reply) = 0;

    virtual void readDataAtPath(const QString& path, Reply<Outcome<QByteArray>> reply) = 0;
    virtual void writeDataAtPath(
        const QString& path, const QByteArray& data, Reply<Outcome<void>> reply)
        = 0;
    virtual void fileExistsAtPath(const QString& path, Reply<bool> reply) = 0;
    /// A dictionary with `size`, `createdDate`, `modifiedDate`, `isDirectory`, `isFile`,
    /// `permissions` and `isSymbolicLink`.
    virtual void getFileAttributesAtPath(const QString& path, Reply<Outcome<Value>> reply) = 0;
    virtual void listDirectoryAtPath(const QString& path, Reply<Outcome<QStringList>> reply) = 0;
    virtual void createSymbolicLinkAtPath(
        const QString& path, const QString& destinationPath, Reply<Outcome<void>> reply)
        = 0;
    virtual void readSymbolicLinkAtPath(const QString& path, Reply<Outcome<QString>> reply) = 0;
    virtual void setFilePermissionsAtPath(
        const QString& path, qint64 permissions, Reply<Outcome<void>> reply)
        = 0;
    /// `typeFilter` is "file", "directory" or anything else for both; 0 is no limit.
    virtual void findFilesInDirectory(const QString& directory, std::optional<QString> namePattern,
        const QString& typeFilter, qint64 maxDepth, qint64 limit, Reply<Outcome<QStringList>> reply)
        = 0;

    virtual void extractArchiveAtPath(const QString& path, const QString& destination,
        std::optional<QString> password, Reply<Outcome<bool>> reply)
        = 0;
    virtual void compressArchiveWithSourcePath(const QString& sourcePath, const QString& toPath,
        std::optional<QString> password, Reply<Outcome<bool>> reply)
        = 0;
    virtual void listArchiveAtPath(
        const QString& path, std::optional<QString> password, Reply<Outcome<QStringList>> reply)
        = 0;
    virtual void downloadFileFromURL(const QString& url, const QString& toPath,
        std::optional<TextDictionary> headers, Reply<Outcome<bool>> reply)
        = 0;

    virtual void getExtendedAttributeAtPath(
        const QString& path, const QString& name, Reply<Outcome<QByteArray>> reply)
        = 0;
    virtual void setExtendedAttributeAtPath(const QString& path, const QString& name,
        const QByteArray& value, Reply<Outcome<void>> reply)
        = 0;
    virtual void listExtendedAttributesAtPath(
        const QString& path, Reply<Outcome<QStringList>> reply)
        = 0;
    virtual void removeExtendedAttributeAtPath(
        const QString& path, const QString& name, Reply<Outcome<void>> reply)
        = 0;

    /// Names that are taken in the directory get a number. All sources are tried; the last failure
    /// is the answer.
    virtual void copyItemsAtPaths(const QStringList& paths, const QString& toDirectory,
        OwnerId ownerUID, OwnerId ownerGID, Reply<Outcome<void>> reply)
        = 0;
    virtual void moveItemsAtPaths(const QStringList& paths, const QString& toDirectory,
        OwnerId ownerUID, OwnerId ownerGID, Reply<Outcome<void>> reply)
        = 0;
};
