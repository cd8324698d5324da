#include "Tests/Support/SigningKey.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/Base64.h"
#include "Platform/Base/Values/Ed25519.h"

QString signingKey(const QString& file)
{
    const auto path
        = file.isEmpty() ? qEnvironmentVariable("TEVOLTA_SOURCES") + "/build/plugin-key.der" : file;
    const auto contents = Files::contents(path);
    // The key itself ends the file; what precedes it says of which kind it is.
    const auto kind = QByteArray::fromHex("302e020100300506032b657004220420");
    if (contents.size() != kind.size() + Ed25519::keyLength || !contents.startsWith(kind))
        throw AppError("SigningKey", 1, path + " holds no private Ed25519 key in DER.");
    return Base64::text(contents.right(Ed25519::keyLength));
}
