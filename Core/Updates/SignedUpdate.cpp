#include "Core/Updates/SignedUpdate.h"

#include "Platform/Base/Values/Base64.h"
#include "Platform/Base/Values/Ed25519.h"

#include <QStringList>

QByteArray SignedUpdate::signedText() const
{
    const QStringList lines { "Tevolta update", version, build, QString::number(length), sha256 };
    return (lines.join('\n') + '\n').toUtf8();
}

bool SignedUpdate::isSigned(const QString& signature, const QString& key) const
{
    const auto signatureBytes = Base64::bytes(signature);
    const auto keyBytes = Base64::bytes(key);
    return signatureBytes && keyBytes && Ed25519::verify(signedText(), *signatureBytes, *keyBytes);
}
