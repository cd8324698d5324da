#include "Core/LuaAPI/CipherFunctions.h"
#include "Core/LuaAPI/HtmlText.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/TextFunctions.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/Base64.h"
#include "Platform/Base/Values/Digest.h"
#include "Platform/Base/Values/PercentEncoding.h"
#include "Platform/Base/Values/Utf8.h"

#include <limits>

namespace {

using Algorithm = Digest::Algorithm;

QString hex(const QByteArray& bytes) { return QString::fromLatin1(bytes.toHex()); }

LuaHandler digest(Algorithm algorithm)
{
    return ofText("Missing data argument",
        [algorithm](const QString& text) { return hex(Digest::of(text.toUtf8(), algorithm)); });
}

LuaResult fileDigest(const QString& path, Algorithm algorithm)
{
    try {
        return hex(Digest::ofFile(path, algorithm));
    } catch (const FileError& error) {
        const bool isClosed = error.code() == FileError::NoSuchFileForReading
            || error.code() == FileError::ReadNoPermission;
        Log::error("[LuaPluginAPI] ",
            isClosed ? "Failed to open file for hashing: " : "Error reading file: ", path);
        return LuaResult::failure((isClosed ? "Failed to open file: " : "Error reading file: ")
            + path + ": " + error.text());
    }
}

LuaHandler digestOfFile(Algorithm algorithm)
{
    return ofText("Missing path argument",
        [algorithm](const QString& path) { return fileDigest(path, algorithm); });
}

LuaHandler authenticationCode(Algorithm algorithm)
{
    return ofTwoTexts(
        "Missing data or key argument", [algorithm](const QString& data, const QString& key) {
            return hex(Digest::authenticationCode(data.toUtf8(), key.toUtf8(), algorithm));
        });
}

LuaResult base64Decode(const QString& text)
{
    const auto bytes = Base64::bytes(text);
    return bytes ? decodedText(*bytes) : LuaResult::failure("Invalid base64 string");
}

LuaResult hexDecode(const QString& text)
{
    QByteArray bytes;
    // A last single digit counts for nothing.
    for (qsizetype place = 0; place + 1 < text.size(); place += 2) {
        const auto pair = text.sliced(place, 2);
        bool isByte = false;
        const auto byte = pair.toUInt(&isByte, 16);
        // The conversion would also pass over blanks and line breaks.
        if (!isByte || pair.trimmed() != pair)
            return LuaResult::failure("Invalid hex string");
        bytes.append(char(byte));
    }
    return decodedText(bytes);
}

LuaResult urlDecode(const QString& text)
{
    const auto decoded = PercentEncoding::decoded(text);
    return decoded ? LuaResult(*decoded) : LuaResult::failure("Invalid percent encoding");
}

QString base64UrlEncode(const QString& text)
{
    return QString::fromLatin1(
        text.toUtf8().toBase64(QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals));
}

LuaResult base64UrlDecode(QString text)
{
    text.replace('-', '+').replace('_', '/');
    const auto bytes = Base64::bytes(text + QString((4 - text.size() % 4) % 4, '='));
    const auto decoded = bytes ? textIfUtf8(*bytes) : std::nullopt;
    return decoded ? LuaResult(*decoded) : LuaResult::failure("Invalid Base64-URL string");
}

LuaResult pbkdf2(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [password, salt, rounds, length] = arguments.all<QString, QString, qint64, qint64>(
        "Usage: pbkdf2(password, salt, iterations, keyLength)");
    constexpr qint64 mostRounds = std::numeric_limits<quint32>::max();
    if (rounds < 1 || rounds > mostRounds || length < 1 || length > 1024)
        return LuaResult::failure("Invalid iterations or keyLength");
    return hex(
        Digest::keyOfPassword(password.toUtf8(), salt.toUtf8(), quint32(rounds), int(length)));
}

}

const LuaAPIModule& cryptoModule()
{
    using namespace CipherFunctions;
    const auto noData = QStringLiteral("Missing data argument");
    const auto noText = QStringLiteral("Missing string argument");
    static const LuaAPIModule module {
        .path = "app.crypto",
        .permission = "crypto",
        .functions = {
            { .name = "md5", .handler = digest(Algorithm::MD5) },
            { .name = "sha1", .handler = digest(Algorithm::SHA1) },
            { .name = "sha256", .handler = digest(Algorithm::SHA256) },
            { .name = "sha512", .handler = digest(Algorithm::SHA512) },
            { .name = "md5File", .handler = digestOfFile(Algorithm::MD5) },
            { .name = "sha1File", .handler = digestOfFile(Algorithm::SHA1) },
            { .name = "sha256File", .handler = digestOfFile(Algorithm::SHA256) },
            { .name = "base64Encode",
                .handler = ofText(
                    noData, [](const QString& text) { return Base64::text(text.toUtf8()); }) },
            { .name = "base64Decode", .handler = ofText(noData, base64Decode) },
            { .name = "urlEncode", .handler = ofText(noText, PercentEncoding::encoded) },
            { .name = "urlDecode", .handler = ofText(noText, urlDecode) },
            { .name = "hexEncode",
                .handler = ofText(noData, [](const QString& text) { return hex(text.toUtf8()); }) },
            { .name = "hexDecode", .handler = ofText("Missing hex argument", hexDecode) },
            { .name = "hmacSHA256", .handler = authenticationCode(Algorithm::SHA256) },
            { .name = "hmacSHA512", .handler = authenticationCode(Algorithm::SHA512) },
            { .name = "aesEncrypt", .handler = aesEncrypt },
            { .name = "aesDecrypt", .handler = aesDecrypt },
            { .name = "rsaGenerateKeyPair", .handler = rsaGenerateKeyPair },
            { .name = "rsaEncrypt", .handler = rsaEncrypt },
            { .name = "rsaDecrypt", .handler = rsaDecrypt },
            { .name = "rsaSign", .handler = rsaSign },
            { .name = "rsaVerify", .handler = rsaVerify, .failureValue = false },
            { .name = "hmacSHA1",
                .since = "1.3.0",
                .handler = authenticationCode(Algorithm::SHA1) },
            { .name = "pbkdf2", .since = "1.3.0", .handler = pbkdf2 },
            { .name = "htmlEncode",
                .since = "1.3.0",
                .handler = ofText(noText, HtmlText::encoded) },
            { .name = "htmlDecode",
                .since = "1.3.0",
                .handler = ofText(noText, HtmlText::decoded) },
            { .name = "base64UrlEncode",
                .since = "1.3.0",
                .handler = ofText("Failed to encode UTF-8", base64UrlEncode) },
            { .name = "base64UrlDecode",
                .since = "1.3.0",
                .handler = ofText(noText, base64UrlDecode) },
            { .name = "ecdsaSign", .since = "1.3.0", .handler = ecdsaSign },
            { .name = "ecdsaVerify",
                .since = "1.3.0",
                .handler = ecdsaVerify,
                .failureValue = false },
        },
    };
    return module;
}
