#include "Tests/Support/SigningKey.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/Base64.h"
#include "Platform/Base/Values/Ed25519.h"

QString signingKey(const QString& file)
{
    // The key itself ends the file; what precedes it says of which kind it is.
    const auto contents = Files::contents(
        file.isEmpty() ? qEnvironmentVariable("TEVOLTA_SOURCES") + "/build/plugin-key.der" : file);
    return Base64::text(contents.right(Ed25519::keyLength));
}
