#include "TevoltaHelper/Protocol/HelperOperations.h"

#include <algorithm>

using Helper = RootHelperProtocol;

const HelperOperations::Operation HelperOperations::operations[] {
    { "listenerEndpointWithReply:", call<&Helper::listenerEndpoint> },
    { "copyItemAtPath:toPath:modifyDate:ownerUID:ownerGID:reply:", call<&Helper::copyItemAtPath> },
    { "moveItemAtPath:toPath:modifyDate:ownerUID:ownerGID:reply:", call<&Helper::moveItemAtPath> },
    { "createDirectoryAtPath:withIntermediateDirectories:ownerUID:ownerGID:reply:",
        call<&Helper::createDirectoryAtPath> },
    { "removeItemAtPath:reply:", call<&Helper::removeItemAtPath> },
    { "launchAtPath:workingDirectory:arguments:environment:echoOutput:reply:",
        call<&Helper::launchAtPath> },
    { "launchTaskWithTaskId:atPath:workingDirectory:arguments:environment:echoOutput:reply:",
        call<&Helper::launchTaskWithTaskId> },
    { "cancelTaskWithTaskId:reply:", call<&Helper::cancelTaskWithTaskId> },
    { "readDataAtPath:reply:", call<&Helper::readDataAtPath> },
    { "writeDataAtPath:data:reply:", call<&Helper::writeDataAtPath> },
    { "fileExistsAtPath:reply:", call<&Helper::fileExistsAtPath> },
    { "getFileAttributesAtPath:reply:", call<&Helper::getFileAttributesAtPath> },
    { "listDirectoryAtPath:reply:", call<&Helper::listDirectoryAtPath> },
    { "createSymbolicLinkAtPath:withDestinationPath:reply:",
        call<&Helper::createSymbolicLinkAtPath> },
    { "readSymbolicLinkAtPath:reply:", call<&Helper::readSymbolicLinkAtPath> },
    { "setFilePermissionsAtPath:permissions:reply:", call<&Helper::setFilePermissionsAtPath> },
    { "findFilesInDirectory:namePattern:typeFilter:maxDepth:limit:reply:",
        call<&Helper::findFilesInDirectory> },
    { "extractArchiveAtPath:toDestination:password:reply:", call<&Helper::extractArchiveAtPath> },
    { "compressArchiveWithSourcePath:toPath:password:reply:",
        call<&Helper::compressArchiveWithSourcePath> },
    { "listArchiveAtPath:password:reply:", call<&Helper::listArchiveAtPath> },
    { "downloadFileFromURL:toPath:headers:reply:", call<&Helper::downloadFileFromURL> },
    { "getExtendedAttributeAtPath:name:reply:", call<&Helper::getExtendedAttributeAtPath> },
    { "setExtendedAttributeAtPath:name:value:reply:", call<&Helper::setExtendedAttributeAtPath> },
    { "listExtendedAttributesAtPath:reply:", call<&Helper::listExtendedAttributesAtPath> },
    { "removeExtendedAttributeAtPath:name:reply:", call<&Helper::removeExtendedAttributeAtPath> },
    { "copyItemsAtPaths:toDirectory:ownerUID:ownerGID:reply:", call<&Helper::copyItemsAtPaths> },
    { "moveItemsAtPaths:toDirectory:ownerUID:ownerGID:reply:", call<&Helper::moveItemsAtPaths> },
};

void HelperOperations::perform(
    Helper& helper, const QString& selector, const Value::List& arguments, Answer answer)
{
    const auto operation = std::ranges::find_if(operations,
        [&](const Operation& known) { return selector == QLatin1String(known.selector); });
    if (operation == std::end(operations))
        throw AppError("RootHelperProtocol", 2, "Unknown operation: " + selector);
    operation->call(helper, arguments, std::move(answer));
}

QString HelperOperations::selectorOf(Call call)
{
    const auto operation = std::ranges::find(operations, call, &Operation::call);
    Q_ASSERT(operation != std::end(operations));
    return QLatin1String(operation->selector);
}
