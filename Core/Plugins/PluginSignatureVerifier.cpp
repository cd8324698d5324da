/*
 * Decides whether the files of a plugin folder are those that its `plugin.sig` lists and seals.
 * That file is JSON with a Base64 hash for each relative path and an Ed25519 signature over all of
 * them. The public checks go through `verification()`, which keeps compared results behind a mutex
 * and otherwise calls `verifyUncached()`. For loading, a search for scripts outside the list
 * follows, and the user's preference can still overrule a refusal. Signing and checking share
 * `signaturePayload()`, so both must build the same bytes.
 */
#include "Core/Plugins/PluginSignatureVerifier.h"

#include "Core/Data/Preferences.h"
#include "Core/Plugins/PluginFolder.h"
#include "Core/Plugins/PluginMetadata.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/FileReplacement.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/InsideFolder.h"
#include "Platform/Base/Files/LeftToItsComputer.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/Base64.h"
#include "Platform/Base/Values/Digest.h"
#include "Platform/Base/Values/Ed25519.h"
#include "Platform/Base/Values/Json.h"

#include <algorithm>
#include <filesystem>
#include <QDir>
#include <QFileInfo>
#include <sys/stat.h>

namespace {

using FileHashes = PluginSignatureVerifier::FileHashes;
namespace fs = std::filesystem;

// Written by `signPlugin()` and also the highest version that a check accepts.
constexpr int supportedSignatureVersion = 1;
const auto algorithm = QStringLiteral("Ed25519");

QString signatureFile(const QString& folder) { return folder + "/plugin.sig"; }

// Compares the last part of a path only, so these names are left out at any depth. `plugin.sig`
// can't be listed, as it would have to contain its own hash.
bool isExcluded(const fs::path& name)
{
    return name == ".DS_Store" || name == ".git" || name == "plugin.sig";
}

fs::path systemPath(const QString& path) { return pathBytes(path).toStdString(); }

/// Calls `visit(entry, relativePath)` for everything below the folder; linked folders aren't
/// entered.
template <class Visit>
void walk(const QString& folder, fs::directory_options options, const Visit& visit)
{
    const auto root = systemPath(folder);
    std::error_code error;
    fs::recursive_directory_iterator entry(root, options, error);
    while (!error && entry != fs::recursive_directory_iterator()) {
        // Visitors get the path as signatures write it: below "/p/demo", the file
        // "/p/demo/lib/a.lua" is "lib/a.lua".
        visit(*entry, QByteArray::fromStdString(entry->path().lexically_relative(root).native()));
        entry.increment(error);
    }
    // A failed step also ends the loop, so this is where a broken walk differs from a finished
    // one. Without it, a partial list would pass for the whole folder.
    if (error)
        throw AppError("PluginSignatureVerifier", -1, "Failed to enumerate plugin directory");
}

qint64 nanoseconds(const timespec& time) { return time.tv_sec * 1'000'000'000LL + time.tv_nsec; }

/// The time of the folder itself, which moves when an entry comes or goes.
std::optional<qint64> modificationTime(const QString& folder)
{
    struct stat info;
    if (stat(pathBytes(folder).constData(), &info) != 0)
        return std::nullopt;
    // Writing into a file that is already there, or adding one to a subfolder, leaves this time as
    // it is. `lastChange()` covers the first case for listed files.
    return nanoseconds(info.st_mtim);
}

/// When the newest of the files was written to, in a way that nobody can set back. Negative when
/// one is missing.
qint64 lastChange(const QString& folder, const QList<QByteArray>& files)
{
    qint64 last = 0;
    for (const auto& file : files) {
        struct stat info;
        // The -1 equals no stored time, because only times above 0 are kept. A file that
        // disappears from a subfolder therefore leads to a new check.
        if (stat((pathBytes(folder) + '/' + file).constData(), &info) != 0)
            return -1;
        last = std::max(last, nanoseconds(info.st_ctim));
    }
    return last;
}

/// Null when nothing readable is there.
Value readSignature(const QString& file)
{
    // An unreadable file and broken JSON both end as a null value, which the caller reports as a
    // corrupted signature file.
    try {
        return Json::parse(PluginFolder::text(file));
    } catch (const AppError&) {
        return {};
    }
}

std::optional<FileHashes> listedFiles(const Value& signature)
{
    const auto entries = signature["files"].dictionary();
    if (!entries)
        return std::nullopt;
    FileHashes files;
    for (auto entry = entries->begin(); entry != entries->end(); ++entry) {
        const auto hash = entry.value().text();
        // One entry that isn't text spoils the whole list, since leaving it out would change the
        // bytes that were signed. An empty dictionary is still a list, just without files.
        if (!hash)
            return std::nullopt;
        files.insert(entry.key().text()->toUtf8(), hash->toUtf8());
    }
    return files;
}

/// A line break in a name would pass for the end of a line, and so one file for two.
bool canBeSigned(const FileHashes& files)
{
    // A single file called "a.lua:x\nb.lua" with hash y would give the lines "a.lua:x" and
    // "b.lua:y", just like two files with the hashes x and y.
    return std::none_of(files.keyBegin(), files.keyEnd(),
        [](const QByteArray& path) { return path.contains('\n'); });
}

/// The files that a signature can list, by their paths in the folder.
QMap<QByteArray, QString> filesIn(const QString& folder)
{
    QMap<QByteArray, QString> files;
    // Folders that may not be read are passed over here, so listed files inside them are reported
    // as missing instead of the whole check failing.
    walk(folder, fs::directory_options::skip_permission_denied,
        [&](const fs::directory_entry& entry, const QByteArray& path) {
            std::error_code error;
            // A name that isn't UTF-8 can't stand in the signature file.
            if (!isExcluded(entry.path().filename()) && entry.is_regular_file(error)
                && path.isValidUtf8())
                files.insert(path, pathText(entry.path().c_str()));
        });
    return files;
}

FileHashes hashesOf(const QMap<QByteArray, QString>& files)
{
    FileHashes hashes;
    for (auto file = files.begin(); file != files.end(); ++file) {
        try {
            hashes.insert(file.key(), Digest::ofFile(*file).toBase64());
        } catch (const FileError&) {
            // A listed file that can't be read counts as missing.
        }
    }
    return hashes;
}

/// What a signed file is called in the folder. Macs write accents as letters of their own, which
/// unpacking joins with those below them.
QByteArray nameThere(const QByteArray& listed, const QMap<QByteArray, QString>& present)
{
    // If "é" was signed as "e" plus a separate accent and unpacked as one letter, the joined name
    // is returned. An exact match goes first, and when neither is there the listed name comes
    // back, so that the message about missing files shows it.
    const auto joined = QString::fromUtf8(listed).normalized(QString::NormalizationForm_C).toUtf8();
    return !present.contains(listed) && present.contains(joined) ? joined : listed;
}

// Only the keys of `present` matter. It takes the map of paths before anything is hashed, and
// later the map of hashes, where a file that couldn't be read is absent.
std::optional<PluginSignatureResult> missingFiles(const FileHashes& listed, const auto& present)
{
    QStringList missing;
    for (const auto& path : listed.keys()) {
        if (!present.contains(path))
            missing.append(QString::fromUtf8(path));
    }
    return missing.isEmpty() ? std::nullopt
                             : std::optional(PluginSignatureResult(
                                 PluginSignatureResult::MissingFiles, missing.join(", ")));
}

/// What is wrong with the files that a signature lists.
std::optional<PluginSignatureResult> difference(const FileHashes& listed, const FileHashes& present)
{
    // Has to come first: afterwards each listed path has a hash in `present`, and the comparison
    // below can't meet a missing one.
    if (const auto missing = missingFiles(listed, present))
        return missing;
    for (auto file = listed.begin(); file != listed.end(); ++file) {
        if (present[file.key()] != file.value()) {
            Log::error("[PluginSignatureVerifier] Hash mismatch for file: ",
                QString::fromUtf8(file.key()));
            return PluginSignatureResult(PluginSignatureResult::InvalidSignature);
        }
    }
    return std::nullopt;
}

QString mainScript(const QString& folder)
{
    try {
        // Cleaned, since it is compared as text with the listed paths: "./main.lua" becomes
        // "main.lua".
        return QDir::cleanPath(PluginMetadata::loadFromDirectory(folder).mainScript());
    } catch (const AppError&) {
        // Without a usable manifest nothing of the plugin runs.
        return "plugin.json";
    }
}

/// A file or folder that could bring code past the signature.
std::optional<QByteArray> uncoveredPart(const QString& folder, const QList<QByteArray>& files)
{
    // Both must be listed by name, because the walk below looks only at names ending in ".lua" and
    // would pass over a manifest or a main script called otherwise.
    for (const auto& needed : { QByteArray("plugin.json"), mainScript(folder).toUtf8() }) {
        if (!files.contains(needed))
            return needed;
    }
    std::optional<QByteArray> uncovered;
    // A folder that can't be listed could still hold a script, so it ends the walk.
    walk(folder, fs::directory_options::none, [&](const auto& entry, const QByteArray& path) {
        std::error_code error;
        // `require` finds no hidden script. Emacs has a link ".#main.lua" beside an open file, and
        // Macs leave a "._main.lua" on shares and sticks.
        const bool isHidden = entry.path().filename().native().starts_with('.');
        // Real folders pass because the walk goes into them. Linked ones aren't entered, so they
        // pass only when `isInside` places them in the plugin's folder. Of the rest, only unlisted
        // visible scripts count: an added "lib/extra.lua" is uncovered, an added "notes.txt"
        // isn't.
        const bool isUncovered = entry.is_directory(error)
            ? entry.is_symlink(error) && !isInside(entry.path(), systemPath(folder))
            : path.endsWith(".lua") && !isHidden && !files.contains(path);
        // The walk goes on after a find, so the last one met is what gets logged.
        if (isUncovered)
            uncovered = path;
    });
    return uncovered;
}

}

PluginSignatureVerifier& PluginSignatureVerifier::shared()
{
    // Never destroyed: plugins may still load while the process exits.
    static auto* verifier = new PluginSignatureVerifier(PreferencesManager::shared(),
        Bundle::main().setting("TEVOLTA_PLUGIN_KEY").value_or(QString()));
    return *verifier;
}

PluginSignatureVerifier::PluginSignatureVerifier(
    PreferencesManager& preferences, const QString& officialPublicKey)
    : m_preferences(preferences)
{
    // An unusable key is only logged. `m_publicKey` then stays empty, and checks that get as far
    // as needing it end with an Error result.
    loadOfficialPublicKey(officialPublicKey);
}

void PluginSignatureVerifier::loadOfficialPublicKey(const QString& text)
{
    // Keys are also passed on with a description of 12 bytes in front.
    constexpr int describedKeyLength = 44;
    const auto key = Base64::bytes(text);
    if (!key) {
        Log::error("[PluginSignatureVerifier] Failed to decode official public key from Base64");
    } else if (key->size() != Ed25519::keyLength && key->size() != describedKeyLength) {
        Log::error("[PluginSignatureVerifier] Invalid public key length: ", key->size());
    } else {
        // Taking the end serves both forms: of 44 bytes the 12 in front are dropped, of a bare key
        // of 32 none.
        m_publicKey = key->last(Ed25519::keyLength);
        Log::debug("[PluginSignatureVerifier] Official public key loaded successfully");
    }
}

PluginSignatureResult PluginSignatureVerifier::verify(const QString& pluginDirectory)
{
    // Speaks for the listed files only; a script that was added beside them doesn't change this
    // result.
    return verification(pluginDirectory).result;
}

PluginSignatureResult PluginSignatureVerifier::verifyForLoading(const QString& pluginDirectory)
{
    const auto verified = verification(pluginDirectory);
    // Returned as it is, so that the user still reads the exact reason, such as missing files.
    if (!verified.result.isValid())
        return verified.result;
    try {
        // Searched anew at each call, even when the verification comes from the cache: a script
        // added to a subfolder changes neither of the times that the cache compares.
        const auto uncovered = uncoveredPart(pluginDirectory, verified.files);
        if (!uncovered)
            return verified.result;
        Log::error("[PluginSignatureVerifier] Not covered by the signature: ", pluginDirectory, "/",
            QString::fromUtf8(*uncovered));
    } catch (const AppError& error) {
        Log::error("[PluginSignatureVerifier] ", error, ": ", pluginDirectory);
    }
    // Reached for an uncovered part and also when the search itself failed, so a folder that can't
    // be searched is refused.
    return PluginSignatureResult::InvalidSignature;
}

bool PluginSignatureVerifier::isForeign(const QString& file, const QString& pluginDirectory)
{
    const auto verified = verification(pluginDirectory);
    // Without a valid signature there is no list to go by, and no file is called foreign. The path
    // must be relative to the plugin's folder and spelled as it is there, because `files` holds
    // the names found on disk.
    return verified.result.isValid() && !verified.files.contains(file.toUtf8());
}

bool PluginSignatureVerifier::canLoadPlugin(const QString& pluginDirectory)
{
    // Checked even when the setting would allow everything, so that the log tells what was wrong
    // with a plugin that runs anyway.
    const auto result = verifyForLoading(pluginDirectory);
    if (result.isValid())
        return true;
    const auto problem = QFileInfo(pluginDirectory).fileName() + " - " + result.description();
    // Overrules each kind of failure, not just a missing signature.
    if (allowUnsignedPlugins()) {
        Log::warning("[PluginSignatureVerifier] Loading plugin with signature issue"
                     " (allowed by settings): ",
            problem);
        return true;
    }
    Log::error("[PluginSignatureVerifier] Plugin rejected: ", problem);
    return false;
}

void PluginSignatureVerifier::clearCache()
{
    std::scoped_lock lock(m_mutex);
    m_verifications.clear();
}

bool PluginSignatureVerifier::allowUnsignedPlugins() const
{
    return Preferences::allowUnsignedPlugins.value(m_preferences);
}

void PluginSignatureVerifier::setAllowUnsignedPlugins(bool allowed)
{
    // The cache can stay: it holds what checks found, while `canLoadPlugin()` asks for this
    // setting each time it refuses or allows.
    Preferences::allowUnsignedPlugins.setValue(allowed, m_preferences);
    Log::info("[PluginSignatureVerifier] Allow unsigned plugins set to: ", allowed);
}

PluginSignatureVerifier::Verification PluginSignatureVerifier::verification(
    const QString& pluginDirectory)
{
    // Read before the check. If an entry comes or goes meanwhile, the stored time is already out
    // of date and the next call checks again.
    const auto folderTime = modificationTime(pluginDirectory);
    if (folderTime) {
        // Held for the look-up and again for storing, but not while files are hashed. Two threads
        // may thus check the same folder at once, and the later result replaces the other.
        std::scoped_lock lock(m_mutex);
        const auto known = m_verifications.constFind(pluginDirectory);
        // Both times are needed. A new entry at the top moves the first; an edit of a listed
        // "lib/a.lua" moves only the second.
        if (known != m_verifications.cend() && known->folderTime == *folderTime
            && known->filesTime == lastChange(pluginDirectory, known->files))
            return *known;
    }
    auto verification = verifyUncached(pluginDirectory);
    // Whatever fails before the files are compared is soon found again. A file that was missing may
    // have come to a folder below, which leaves the date of this one.
    if (folderTime && verification.filesTime > 0) {
        // A hash mismatch is kept just like a valid result, since both carry the time of their
        // files. It holds until one of the two times moves.
        verification.folderTime = *folderTime;
        std::scoped_lock lock(m_mutex);
        m_verifications.insert(pluginDirectory, verification);
    }
    return verification;
}

PluginSignatureVerifier::Verification PluginSignatureVerifier::verifyUncached(
    const QString& pluginDirectory) const
{
    using Result = PluginSignatureResult;
    // Asked first, since a folder that is gone has no `plugin.sig` either and would be called
    // unsigned.
    if (!Files::exists(pluginDirectory))
        return { Result::MissingFolder };
    const auto file = signatureFile(pluginDirectory);
    if (!Files::exists(file)) {
        Log::debug("[PluginSignatureVerifier] Plugin is unsigned: ",
            QFileInfo(pluginDirectory).fileName());
        return { Result::Unsigned };
    }

    const auto signature = readSignature(file);
    if (!signature.dictionary()) {
        Log::error("[PluginSignatureVerifier] Failed to read plugin.sig: ", file);
        return { Result::CorruptedSignatureFile };
    }
    const auto version = signature["version"].wholeNumber();
    if (!version)
        return { Result::CorruptedSignatureFile };
    // Comes before the other fields are read, as a newer version may arrange them differently. The
    // user then hears of an update and not of a damaged file.
    if (*version > supportedSignatureVersion)
        return { { Result::UnsupportedVersion, QString::number(*version) } };
    // The field may be absent. Ed25519 is used in any case, so only a different name is turned
    // down.
    if (const auto named = signature["algorithm"].text(); named && *named != algorithm) {
        Log::error("[PluginSignatureVerifier] Unsupported algorithm: ", *named);
        return { Result::CorruptedSignatureFile };
    }
    const auto files = listedFiles(signature);
    // A missing signature is replaced by "-", which isn't valid Base64, and so ends like one that
    // can't be decoded.
    const auto seal = Base64::bytes(signature["signature"].text().value_or("-"));
    if (!files || !seal)
        return { Result::CorruptedSignatureFile };
    if (!canBeSigned(*files)) {
        Log::error("[PluginSignatureVerifier] Line break in a listed name: ", pluginDirectory);
        return { Result::InvalidSignature };
    }

    if (m_publicKey.isEmpty()) {
        Log::error("[PluginSignatureVerifier] No public key available for verification");
        return { { Result::Error, "No public key available" } };
    }
    try {
        auto present = filesIn(pluginDirectory);
        QList<QByteArray> names;
        // `names` collects what the files are called on disk, for the times and for callers. Where
        // that differs from the listed name, the listed one is added to `present` with the same
        // path, so the steps below can go by listed names alone.
        for (const auto& path : files->keys()) {
            names.append(nameThere(path, present));
            if (names.last() != path)
                present.insert(path, present[names.last()]);
        }
        // Before the signature and the hashes, so that an incomplete download is reported with the
        // names of its missing files.
        if (const auto missing = missingFiles(*files, present))
            return { *missing };
        // This vouches for the list of paths and hashes, not yet for the files. Only the
        // comparison below ties their contents to it.
        if (!Ed25519::verify(signaturePayload(*files), *seal, m_publicKey)) {
            Log::error("[PluginSignatureVerifier] Bundle signature invalid: ", pluginDirectory);
            return { Result::InvalidSignature };
        }
        // Taken before the files are read. One that is written to during hashing gets a later
        // time, and the cached result no longer fits.
        const auto filesTime = lastChange(pluginDirectory, names);
        // Only now, and no others: reading a huge file would hold up all plugins at each start.
        QMap<QByteArray, QString> listed;
        for (const auto& path : files->keys())
            listed.insert(path, present[path]);
        const auto found = difference(*files, hashesOf(listed));
        if (!found)
            Log::debug("[PluginSignatureVerifier] Plugin signature verified: ", pluginDirectory);
        // The 0 holds the place of the folder's time, which `verification()` fills in before it
        // stores the result.
        return { found.value_or(Result::Valid), names, 0, filesTime };
    } catch (const AppError& error) {
        // A folder that can't be walked ends here too, so callers get a result to show instead of
        // an exception.
        return { { Result::Error, error.text() } };
    }
}

PluginSignatureVerifier::FileHashes PluginSignatureVerifier::computeFileHashes(
    const QString& pluginDirectory)
{
    // Hashes whatever `filesIn()` finds, unlike a check, which reads listed files only.
    return hashesOf(filesIn(pluginDirectory));
}

QByteArray PluginSignatureVerifier::signaturePayload(const FileHashes& files)
{
    // Two files give "a.lua:hash1\nb.lua:hash2", with no line break at the end. Any change to the
    // separators or the order makes existing signatures invalid.
    QByteArrayList lines;
    for (auto file = files.begin(); file != files.end(); ++file)
        lines.append(file.key() + ':' + file.value());
    return lines.join('\n');
}

bool PluginSignatureVerifier::signPlugin(const QString& pluginDirectory, const QString& privateKey)
{
    const auto key = Base64::bytes(privateKey);
    if (!key) {
        Log::error("[PluginSignatureVerifier] Invalid private key format");
        return false;
    }
    try {
        // Taken out before sealing, so that the list in the file and the signed bytes agree.
        auto hashes = computeFileHashes(pluginDirectory);
        // The plugin would be refused wherever they are missing.
        hashes.removeIf(
            [](const auto& file) { return isLeftToItsComputer(QString::fromUtf8(file.key())); });
        // The same test as in a check, which would refuse such a signature.
        if (!canBeSigned(hashes)) {
            Log::error("[PluginSignatureVerifier] Line break in a file name: ", pluginDirectory);
            return false;
        }
        // Seals the joined lines and not the JSON. A check rebuilds them from the "files" entry,
        // so the indentation of `plugin.sig` has no effect on the signature.
        const auto seal = Ed25519::sign(signaturePayload(hashes), *key);
        Value::Dictionary files;
        for (auto file = hashes.begin(); file != hashes.end(); ++file)
            files.insert(QString::fromUtf8(file.key()), QString::fromUtf8(file.value()));
        const auto signature = Value::dictionary({
            { "version", supportedSignatureVersion },
            { "algorithm", algorithm },
            { "timestamp", QDateTime::currentSecsSinceEpoch() },
            { "files", files },
            { "signature", Base64::text(seal) },
        });
        // Signing again is possible at any time, because the old `plugin.sig` was never among the
        // hashes.
        replaceOwnFile(
            signatureFile(pluginDirectory), Json::text(signature, Json::Layout::Indented).toUtf8());
        Log::info("[PluginSignatureVerifier] Plugin signed successfully: ", pluginDirectory);
        return true;
    } catch (const AppError& error) {
        Log::error("[PluginSignatureVerifier] Failed to sign plugin: ", error);
        return false;
    }
}

PluginSignatureVerifier::KeyPair PluginSignatureVerifier::generateKeyPair()
{
    // Both come out as Base64, the form that `signPlugin()` and `loadOfficialPublicKey()` read.
    const auto pair = Ed25519::makeKeyPair();
    return { Base64::text(pair.privateKey), Base64::text(pair.publicKey) };
}
