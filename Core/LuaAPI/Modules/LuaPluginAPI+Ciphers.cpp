/*
 * Encrypts, decrypts, signs and verifies texts for plugins with AES, RSA and ECDSA. Texts from the
 * arguments are worked on as UTF-8 bytes, and encrypted data and signatures travel as Base64. AES
 * keys are plain texts fitted to the key size, while RSA and ECDSA keys arrive as PEM. Nothing is
 * kept between calls, so encrypting and decrypting must be given the same mode and key size.
 */
#include "Core/LuaAPI/CipherFunctions.h"
#include "Core/LuaAPI/TextFunctions.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/AesCipher.h"
#include "Platform/Base/Values/Base64.h"
#include "Platform/Base/Values/EcdsaKey.h"
#include "Platform/Base/Values/RsaKey.h"

namespace {

enum class AesMode { Chained, SingleBlocks, Authenticated };

// A missing or other mode means Chained. The names are compared as written, in small letters.
AesMode modeOf(const LuaOptions& options)
{
    const auto mode = options.text("mode");
    return mode == "gcm" ? AesMode::Authenticated
        : mode == "ecb"  ? AesMode::SingleBlocks
                         : AesMode::Chained;
}

/// Filled up with zeros, or cut.
QByteArray fitted(const QString& text, int length)
{
    // The length counts bytes of UTF-8, not characters: five letters of two bytes each take 10 of
    // 16 places, and 6 zeros follow.
    return text.toUtf8().leftJustified(length, '\0', /*truncate*/ true);
}

QByteArray fittedKey(const QString& key, const LuaOptions& options)
{
    // The size is given in bits, but the key is fitted in bytes: 128 gives 16, 192 gives 24, and
    // any other or missing size gives 32.
    const auto bits = options.integer("keySize");
    return fitted(key, bits == 128 ? 16 : bits == 192 ? 24 : 32);
}

LuaResult logged(const QString& message, const QString& logMessage = {})
{
    // The log gets its own wording where one is given; the plugin sees the message in either case.
    Log::error("[LuaPluginAPI] ", logMessage.isEmpty() ? message : logMessage);
    return LuaResult::failure(message);
}

/// Runs the work; what it throws becomes a failure that begins with the task, such as
/// "RSA sign failed: ".
template <class Work> LuaResult perform(const QString& task, Work&& work)
{
    try {
        // Failures that the work returns pass through unchanged; only a thrown AppError gets the
        // task put before it.
        return work();
    } catch (const AppError& error) {
        return logged(task + error.text());
    }
}

QString number(const AppError& error) { return QString::number(error.code()); }

/// Nothing, with a line in the log, when the text holds no such key.
std::optional<RsaKey> importedKey(RsaKey (*read)(const QString& pem), const QString& pem)
{
    try {
        // The function passed as read decides whether a public or a private key is expected. The
        // cause of a refusal goes to the log only, so the callers word their own failure.
        return read(pem);
    } catch (const AppError& error) {
        Log::error("[LuaPluginAPI] Failed to create key from data: ", error);
        return std::nullopt;
    }
}

}

LuaResult CipherFunctions::aesEncrypt(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [data, keyText] = arguments.all<QString, QString>("Missing data or key argument");
    const auto options = arguments.options(2);
    const auto key = fittedKey(keyText, options);
    const auto mode = modeOf(options);
    try {
        const auto vectorText = options.text("iv");
        // A given iv is fitted to a whole block. Without one a new random vector is drawn for the
        // call, so equal texts give different results in the modes that use it.
        const auto vector = vectorText ? fitted(*vectorText, AesCipher::blockLength)
                                       : AesCipher::randomBytes(AesCipher::blockLength);
        // The nonce is taken from the beginning of the vector.
        if (mode == AesMode::Authenticated)
            return Base64::text(
                AesCipher::seal(data.toUtf8(), key, vector.left(AesCipher::nonceLength)));
        // Single blocks know no vector, so an iv has no effect here and nothing is put before the
        // result.
        if (mode == AesMode::SingleBlocks)
            return Base64::text(
                AesCipher::encrypt(AesCipher::Mode::SingleBlocks, data.toUtf8(), key));
        // The vector is no secret and goes first, so that aesDecrypt() can take it from the data
        // again.
        return Base64::text(
            vector + AesCipher::encrypt(AesCipher::Mode::Chained, data.toUtf8(), key, vector));
    } catch (const AppError& error) {
        // The authenticated mode reports the text of the error, the others its number.
        if (mode == AesMode::Authenticated)
            return logged("AES-GCM encrypt failed: " + error.text());
        return logged("AES encrypt failed with status: " + number(error),
            "AES encrypt failed: " + number(error));
    }
}

LuaResult CipherFunctions::aesDecrypt(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [encrypted, keyText]
        = arguments.all<QString, QString>("Missing encrypted data or key argument");
    const auto data = Base64::bytes(encrypted);
    if (!data)
        return logged("Invalid base64 encoded data", "AES decrypt: invalid base64");
    const auto options = arguments.options(2);
    const auto key = fittedKey(keyText, options);
    const auto mode = modeOf(options);
    try {
        // open() is given no vector, so the nonce has to come with the sealed data; the iv option
        // isn't read in this mode.
        if (mode == AesMode::Authenticated)
            return decodedText(AesCipher::open(*data, key));
        if (mode == AesMode::SingleBlocks)
            return decodedText(AesCipher::decrypt(AesCipher::Mode::SingleBlocks, *data, key));
        constexpr auto length = AesCipher::blockLength;
        if (const auto vector = options.text("iv"))
            return decodedText(
                AesCipher::decrypt(AesCipher::Mode::Chained, *data, key, fitted(*vector, length)));
        // Without an iv the data begins with the vector. Of 48 bytes the first 16 are the vector
        // and the other 32 the ciphertext; 16 or fewer leave nothing to decrypt.
        if (data->size() <= length)
            return logged("Encrypted data too short", "AES decrypt: data too short");
        return decodedText(AesCipher::decrypt(
            AesCipher::Mode::Chained, data->sliced(length), key, data->first(length)));
    } catch (const AppError& error) {
        if (mode == AesMode::Authenticated)
            return logged("AES-GCM decrypt failed: " + error.text());
        return logged("AES decrypt failed with status: " + number(error),
            "AES decrypt failed: " + number(error));
    }
}

LuaResult CipherFunctions::rsaGenerateKeyPair(LuaPluginAPI&, const LuaArguments& arguments)
{
    return perform("RSA key generation failed: ", [&] {
        const auto bits = arguments.integer(0).value_or(2048);
        // Clamped before the cast, as a number too large for an int would otherwise come out as a
        // different one: -5 becomes 0, and anything above 1048576 becomes that.
        const auto key = RsaKey::generate(int(std::clamp<qint64>(bits, 0, 1 << 20)));
        return LuaResult(Value::dictionary(
            { { "publicKey", key.publicPem() }, { "privateKey", key.privatePem() } }));
    });
}

LuaResult CipherFunctions::rsaEncrypt(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [data, pem] = arguments.all<QString, QString>("Missing data or publicKey argument");
    const auto key = importedKey(RsaKey::fromPublicPem, pem);
    if (!key)
        return LuaResult::failure("Invalid public key PEM");
    return perform("RSA encrypt failed: ",
        [&] { return LuaResult(Base64::text(key->encrypt(data.toUtf8()))); });
}

LuaResult CipherFunctions::rsaDecrypt(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [encrypted, pem]
        = arguments.all<QString, QString>("Missing encrypted data or privateKey argument");
    const auto data = Base64::bytes(encrypted);
    if (!data)
        return LuaResult::failure("Invalid base64 encoded data");
    const auto key = importedKey(RsaKey::fromPrivatePem, pem);
    if (!key)
        return LuaResult::failure("Invalid private key PEM");
    // decodedText() runs inside the work, too, so an AppError from it would get the same prefix.
    return perform(
        "RSA decrypt failed: ", [&] { return LuaResult(decodedText(key->decrypt(*data))); });
}

LuaResult CipherFunctions::rsaSign(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [data, pem] = arguments.all<QString, QString>("Missing data or privateKey argument");
    const auto key = importedKey(RsaKey::fromPrivatePem, pem);
    if (!key)
        return LuaResult::failure("Invalid private key PEM");
    return perform(
        "RSA sign failed: ", [&] { return LuaResult(Base64::text(key->sign(data.toUtf8()))); });
}

LuaResult CipherFunctions::rsaVerify(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [data, signatureText, pem]
        = arguments.all<QString, QString, QString>("Missing data, signature or publicKey argument");
    const auto signature = Base64::bytes(signatureText);
    if (!signature)
        return LuaResult::failure("Invalid base64 signature");
    const auto key = importedKey(RsaKey::fromPublicPem, pem);
    if (!key)
        return LuaResult::failure("Invalid public key PEM");
    // A signature that doesn't match is an answer, false, and not a failure; the failures above
    // are for arguments that can't be read.
    const bool isValid = key->verify(data.toUtf8(), *signature);
    if (!isValid)
        Log::error("[LuaPluginAPI] RSA verify failed: the signature doesn't match");
    return isValid;
}

LuaResult CipherFunctions::ecdsaSign(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [data, pem] = arguments.all<QString, QString>("Missing data or privateKey argument");
    try {
        // Reading the key and signing share one try block, so an AppError from either gets the
        // same prefix. Unlike the RSA functions, this one writes nothing to the log.
        return Base64::text(EcdsaKey::fromPrivatePem(pem).sign(data.toUtf8()));
    } catch (const AppError& error) {
        return LuaResult::failure("ECDSA sign failed: " + error.text());
    }
}

LuaResult CipherFunctions::ecdsaVerify(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [data, signatureText, pem]
        = arguments.all<QString, QString, QString>("Missing data, signature or publicKey argument");
    const auto signature = Base64::bytes(signatureText);
    if (!signature)
        return LuaResult::failure("Invalid Base64 signature");
    try {
        // The answer of verify() goes to the plugin as it is; an AppError from reading the key or
        // from checking becomes a failure instead.
        return EcdsaKey::fromPublicPem(pem).verify(data.toUtf8(), *signature);
    } catch (const AppError& error) {
        return LuaResult::failure("ECDSA verify failed: " + error.text());
    }
}
