#include "TevoltaHelper/Protocol/RemoteHelper.h"

#include "Platform/Base/Queues/TaskRunner.h"
#include "TevoltaHelper/Protocol/HelperOperations.h"

template <auto Function, class... Values, class... Arguments>
void RemoteHelper::call(const std::function<void(Values...)>& reply, const Arguments&... arguments)
{
    m_send(HelperOperations::selector<Function>(), PackedValues::pack(arguments...),
        [reply](const Value::List& values) {
            PackedValues packed(values);
            std::tuple<Values...> items { packed.take<Values>()... };
            packed.finish();
            runTask([&] { std::apply(reply, items); });
        });
}

void RemoteHelper::listenerEndpoint(Reply<QString> reply)
{
    call<&RootHelperProtocol::listenerEndpoint>(reply);
}

void RemoteHelper::copyItemAtPath(const QString& path, const QString& toPath, bool modifyDate,
    OwnerId ownerUID, OwnerId ownerGID, Reply<Outcome<void>> reply)
{
    call<&RootHelperProtocol::copyItemAtPath>(reply, path, toPath, modifyDate, ownerUID, ownerGID);
}

void RemoteHelper::moveItemAtPath(const QString& path, const QString& toPath, bool modifyDate,
    OwnerId ownerUID, OwnerId ownerGID, Reply<Outcome<void>> reply)
{
    call<&RootHelperProtocol::moveItemAtPath>(reply, path, toPath, modifyDate, ownerUID, ownerGID);
}

void RemoteHelper::createDirectoryAtPath(const QString& path, bool withIntermediateDirectories,
    OwnerId ownerUID, OwnerId ownerGID, Reply<Outcome<void>> reply)
{
    call<&RootHelperProtocol::createDirectoryAtPath>(
        reply, path, withIntermediateDirectories, ownerUID, ownerGID);
}

void RemoteHelper::removeItemAtPath(const QString& path, Reply<Outcome<void>> reply)
{
    call<&RootHelperProtocol::removeItemAtPath>(reply, path);
}

void RemoteHelper::launchAtPath(const QString& path, std::optional<QString> workingDirectory,
    std::optional<QStringList> arguments, std::optional<TextDictionary> environment,
    bool echoOutput, LaunchReply reply)
{
    call<&RootHelperProtocol::launchAtPath>(
        reply, path, workingDirectory, arguments, environment, echoOutput);
}

void RemoteHelper::launchTaskWithTaskId(const QString& taskId, const QString& path,
    std::optional<QString> workingDirectory, std::optional<QStringList> arguments,
    std::optional<TextDictionary> environment, bool echoOutput, LaunchReply reply)
{
    call<&RootHelperProtocol::launchTaskWithTaskId>(
        reply, taskId, path, workingDirectory, arguments, environment, echoOutput);
}

void RemoteHelper::cancelTaskWithTaskId(const QString& taskId, Reply<> reply)
{
    call<&RootHelperProtocol::cancelTaskWithTaskId>(reply, taskId);
}

void RemoteHelper::readDataAtPath(const QString& path, Reply<Outcome<QByteArray>> reply)
{
    call<&RootHelperProtocol::readDataAtPath>(reply, path);
}

void RemoteHelper::writeDataAtPath(
    const QString& path, const QByteArray& data, Reply<Outcome<void>> reply)
{
    call<&RootHelperProtocol::writeDataAtPath>(reply, path, data);
}

void RemoteHelper::fileExistsAtPath(const QString& path, Reply<bool> reply)
{
    call<&RootHelperProtocol::fileExistsAtPath>(reply, path);
}

void RemoteHelper::getFileAttributesAtPath(const QString& path, Reply<Outcome<Value>> reply)
{
    call<&RootHelperProtocol::getFileAttributesAtPath>(reply, path);
}

void RemoteHelper::listDirectoryAtPath(const QString& path, Reply<Outcome<QStringList>> reply)
{
    call<&RootHelperProtocol::listDirectoryAtPath>(reply, path);
}

void RemoteHelper::createSymbolicLinkAtPath(
    const QString& path, const QString& destinationPath, Reply<Outcome<void>> reply)
{
    call<&RootHelperProtocol::createSymbolicLinkAtPath>(reply, path, destinationPath);
}

void RemoteHelper::readSymbolicLinkAtPath(const QString& path, Reply<Outcome<QString>> reply)
{
    call<&RootHelperProtocol::readSymbolicLinkAtPath>(reply, path);
}

void RemoteHelper::setFilePermissionsAtPath(
    const QString& path, qint64 permissions, Reply<Outcome<void>> reply)
{
    call<&RootHelperProtocol::setFilePermissionsAtPath>(reply, path, permissions);
}

void RemoteHelper::findFilesInDirectory(const QString& directory,
    std::optional<QString> namePattern, const QString& typeFilter, qint64 maxDepth, qint64 limit,
    Reply<Outcome<QStringList>> reply)
{
    call<&RootHelperProtocol::findFilesInDirectory>(
        reply, directory, namePattern, typeFilter, maxDepth, limit);
}

void RemoteHelper::extractArchiveAtPath(const QString& path, const QString& destination,
    std::optional<QString> password, Reply<Outcome<bool>> reply)
{
    call<&RootHelperProtocol::extractArchiveAtPath>(reply, path, destination, password);
}

void RemoteHelper::compressArchiveWithSourcePath(const QString& sourcePath, const QString& toPath,
    std::optional<QString> password, Reply<Outcome<bool>> reply)
{
    call<&RootHelperProtocol::compressArchiveWithSourcePath>(reply, sourcePath, toPath, password);
}

void RemoteHelper::listArchiveAtPath(
    const QString& path, std::optional<QString> password, Reply<Outcome<QStringList>> reply)
{
    call<&RootHelperProtocol::listArchiveAtPath>(reply, path, password);
}

void RemoteHelper::downloadFileFromURL(const QString& url, const QString& toPath,
    std::optional<TextDictionary> headers, Reply<Outcome<bool>> reply)
{
    call<&RootHelperProtocol::downloadFileFromURL>(reply, url, toPath, headers);
}

void RemoteHelper::getExtendedAttributeAtPath(
    const QString& path, const QString& name, Reply<Outcome<QByteArray>> reply)
{
    call<&RootHelperProtocol::getExtendedAttributeAtPath>(reply, path, name);
}

void RemoteHelper::setExtendedAttributeAtPath(
    const QString& path, const QString& name, const QByteArray& value, Reply<Outcome<void>> reply)
{
    call<&RootHelperProtocol::setExtendedAttributeAtPath>(reply, path, name, value);
}

void RemoteHelper::listExtendedAttributesAtPath(
    const QString& path, Reply<Outcome<QStringList>> reply)
{
    call<&RootHelperProtocol::listExtendedAttributesAtPath>(reply, path);
}

void RemoteHelper::removeExtendedAttributeAtPath(
    const QString& path, const QString& name, Reply<Outcome<void>> reply)
{
    call<&RootHelperProtocol::removeExtendedAttributeAtPath>(reply, path, name);
}

void RemoteHelper::copyItemsAtPaths(const QStringList& paths, const QString& toDirectory,
    OwnerId ownerUID, OwnerId ownerGID, Reply<Outcome<void>> reply)
{
    call<&RootHelperProtocol::copyItemsAtPaths>(reply, paths, toDirectory, ownerUID, ownerGID);
}

void RemoteHelper::moveItemsAtPaths(const QStringList& paths, const QString& toDirectory,
    OwnerId ownerUID, OwnerId ownerGID, Reply<Outcome<void>> reply)
{
    call<&RootHelperProtocol::moveItemsAtPaths>(reply, paths, toDirectory, ownerUID, ownerGID);
}
