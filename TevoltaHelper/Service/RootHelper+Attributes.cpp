#include "Platform/Base/Files/ExtendedAttributes.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/SecondsSince1970.h"
#include "TevoltaHelper/Service/RootHelper.h"

namespace {

Value fileAttributes(const QString& path)
{
    const auto attributes = Files::attributes(path);
    if (!attributes)
        throw FileError::fromSystem(FileError::Access::Reading, ENOENT, path);
    const bool isFolder = Files::isFolder(path);
    auto answer = Value::dictionary({
        { "size", attributes->size },
        { "modifiedDate", secondsSince1970(attributes->modified) },
        { "isDirectory", isFolder },
        { "isFile", !isFolder },
        { "permissions", QString::number(attributes->permissions, 8) },
        { "isSymbolicLink", attributes->type == FileAttributes::Type::Link },
    });
    if (attributes->created)
        answer.insert("createdDate", secondsSince1970(*attributes->created));
    return answer;
}

}

void RootHelper::getFileAttributesAtPath(const QString& path, Reply<Outcome<Value>> reply)
{
    reply(Outcome<Value>::of([&] { return fileAttributes(path); }));
}

void RootHelper::setFilePermissionsAtPath(
    const QString& path, qint64 permissions, Reply<Outcome<void>> reply)
{
    reply(Outcome<void>::of([&] { Files::setPermissions(path, int(permissions)); }));
}

void RootHelper::getExtendedAttributeAtPath(
    const QString& path, const QString& name, Reply<Outcome<QByteArray>> reply)
{
    reply(Outcome<QByteArray>::of([&] { return ExtendedAttributes(path).value(name); }));
}

void RootHelper::setExtendedAttributeAtPath(
    const QString& path, const QString& name, const QByteArray& value, Reply<Outcome<void>> reply)
{
    reply(Outcome<void>::of([&] { ExtendedAttributes(path).setValue(name, value); }));
}

void RootHelper::listExtendedAttributesAtPath(
    const QString& path, Reply<Outcome<QStringList>> reply)
{
    reply(Outcome<QStringList>::of([&] { return ExtendedAttributes(path).names(); }));
}

void RootHelper::removeExtendedAttributeAtPath(
    const QString& path, const QString& name, Reply<Outcome<void>> reply)
{
    reply(Outcome<void>::of([&] { ExtendedAttributes(path).remove(name); }));
}
