#include "Core/LuaAPI/LuaAPIRegistry.h"
#include "Core/Plugins/PluginPermissionRegistry.h"
#include "Platform/Base/Files/Files.h"

#include <QRegularExpression>
#include <QTest>

namespace {

// Plugins rely on what stands here, so nothing leaves it again; a new function joins it.
//
// A module without "app.", [permission (name under which it is closed) +capability], its functions.
// "@1.1" and "@1.3" tell the version that brought one, all others are of "1.0.0".
const char* const publishedAPI = R"(
api []: version available since
plugin []: id name version author description installPath metadata
log []: verbose debug info warning warn error getPath read clear
json []: parse stringify readFile writeFile
string []: trim trimLeft trimRight split join startsWith endsWith contains isEmpty upper lower
    capitalize camelCase snakeCase kebabCase format padLeft padRight repeat reverse substring
    charAt indexOf lastIndexOf length replace replaceAll remove removeAll
date []: now nowMs today time format parse iso year month day hour minute second weekday
    dayOfYear add diff startOf endOf isBefore isAfter isSame isToday isWeekend isLeapYear
regex []: match matchAll test find findAll groups replace replaceAll split
settings []: get set remove has clear getAll
uti []: fromExtension fromMimeType toExtension toMimeType conforms forFile description
url []: parse build encodeQuery decodeQuery encode decode
csv []: parse parseFile generate generateFile
xml []: parse parseFile generate
color []: parse hex rgb hsl hsv fromHSL fromHSV blend lighten darken contrast isLight pick
path []: basename name extension dirname join normalize expandTilde absolute relative isAbsolute
    isRelative hasExtension exists isDirectory isFile isSymlink withExtension withName
    withBasename withDirname home temp desktop documents downloads applications caches library
    movies music pictures components split splitext
i18n []: t locale has locales
context []: selectedFiles currentDirectory pluginsDirectory pluginDirectory dataDirectory@1.3
notification []: show
dialog []: alert form openFile saveFile chooseFolder choose
progress []: create
thread []: create wait waitAll waitAny cancel cancelAll status sleep activeCount
plist [plist]: read write getValue setValue removeValue@1.3 hasKey@1.3
defaults [defaults]: read write delete readAll
archive [archive]: extract compress list
crypto [crypto]: md5 sha1 sha256 sha512 md5File sha1File sha256File base64Encode base64Decode
    urlEncode urlDecode hexEncode hexDecode hmacSHA256 hmacSHA512 aesEncrypt aesDecrypt
    rsaGenerateKeyPair rsaEncrypt rsaDecrypt rsaSign rsaVerify hmacSHA1@1.3 pbkdf2@1.3
    htmlEncode@1.3 htmlDecode@1.3 base64UrlEncode@1.3 base64UrlDecode@1.3 ecdsaSign@1.3
    ecdsaVerify@1.3
xattr [xattr]: get set list remove getTags setTags addTag removeTag getComment setComment
trash [trash]: moveToTrash
metadata [metadata]: get search
file [file]: read write append copy move delete mkdir size creationDate modificationDate
    permissions attributes chmod list glob find link readlink temp
http [http]: get post request download upload
image [image]: size format convert resize scale rotate crop exif thumbnail watermark flip
    grayscale composite
pdf [pdf]: info getText merge split extractPages toImages
ocr [ocr]: recognize recognizeFromScreen languages
qrcode [qrcode]: generate recognize recognizeFromScreen
share [share]: show services sendTo
shortcuts [shortcuts]: run list
finder [finder]: open openWith select reveal
keychain [keychain]: set get delete has
applescript [applescript]: execute executeFile
keyboard [keyboard +accessibility]: type pressKey hotkey
mouse [mouse +accessibility]: click move drag position scroll
clipboard [clipboard]: getText setText getFiles setFiles hasText hasFiles clear getImage
    setImage hasImage getTypes getHTML setHTML getRTF setRTF writeMultiple getContents watch
    unwatch unwatchAll watchers
shell [shell]: execute start quote
database [database]: open
notification [notification (app.notification.observe)]: observe unobserve unobserveAll post
system [system]: osName osVersion osBuild hostName userName fullUserName env envAll setEnv arch
    cpuCount memory diskSpace deviceModel@1.3 serialNumber@1.3 hardwareUUID@1.3 diskSerial@1.3
    isLoginItem@1.3 setLoginItem@1.3 locale language timezone uptime uuid timestamp watch@1.1
    stopAllWatchers@1.1 listWatchers@1.1
application [application]: list frontmost info path isInstalled isRunning launch open quit
    forceQuit hide unhide activate find defaultApp watch@1.1 stopAllWatchers@1.1
    listWatchers@1.1
process [process]: list info current find findByPath isRunning pidOf kill killByName
wakelock [wakelock]: preventSleep releaseAll list
bluetooth [bluetooth +bluetooth]: isEnabled@1.1 pairedDevices@1.1 connectedDevices@1.1 watch@1.1
    stopAllWatchers@1.1 listWatchers@1.1
window [window +accessibility]: list@1.1 focused@1.1 move@1.1 resize@1.1 setFrame@1.1
    minimize@1.1 maximize@1.1 close@1.1 focus@1.1
window.element [window (app.window) +accessibility]: tree@1.3 find@1.3 click@1.3 value@1.3
    setValue@1.3
location [location +location]: isEnabled@1.1 authorizationStatus@1.1 current@1.1 geocode@1.1
    reverseGeocode@1.1 watch@1.1 stopAllWatchers@1.1 listWatchers@1.1
network [network]: interfaces localIP wifiSSID wifiSignal isConnected externalIP watch@1.1
    stopAllWatchers@1.1 listWatchers@1.1 dns@1.1 resolve@1.3 ping@1.3
power [power]: battery isOnAC timeRemaining thermalState uptime watch@1.1 stopAllWatchers@1.1
    listWatchers@1.1
screen [screen +screenRecording]: list mainScreen isDarkMode setDarkMode brightness
    setBrightness accentColor capture colorPicker watch@1.1 stopAllWatchers@1.1 listWatchers@1.1
audio [audio]: volume setVolume isMuted setMuted playSound playFile speak stopSpeaking voices
    outputDevices inputDevices setDefaultOutputDevice@1.1 setDefaultInputDevice@1.1 watch@1.1
    stopAllWatchers@1.1 listWatchers@1.1
watcher [watcher]: watch stopAll list
timer [timer]: after start stopAll list
chooser [chooser]: show
webview [webview]: open closeAll
dock [dock]: setBadge getBadge removeBadge bounce cancelBounce
hotkey [hotkey]: bind unbindAll list
statusbar [statusbar]: create deleteAll list
websocket [websocket]: connect closeAll list)";

QString gate(const LuaAPIModule& module)
{
    static const QStringList capabilities { "accessibility", "location", "screenRecording",
        "bluetooth" };
    QStringList parts;
    if (module.permission)
        parts.append(*module.permission);
    if (module.gatingPath)
        parts.append('(' + *module.gatingPath + ')');
    if (module.systemCapability)
        parts.append('+' + capabilities[int(*module.systemCapability)]);
    return parts.join(' ');
}

/// "app.window.move [window +accessibility] 1.1.0" for each function.
QSet<QString> publishedFunctions()
{
    const auto text
        = QString(publishedAPI).simplified().replace(QRegularExpression(" ([\\w.]+ \\[)"), "\n\\1");
    QSet<QString> functions;
    for (const auto& line : text.split('\n')) {
        const auto module = line.section(" [", 0, 0);
        const auto gate = line.section('[', 1).section(']', 0, 0);
        for (const auto& entry : line.section("]: ", 1).split(' ')) {
            const auto since = entry.contains('@') ? entry.section('@', 1) + ".0" : "1.0.0";
            functions.insert(
                QString("app.%1.%2 [%3] %4").arg(module, entry.section('@', 0, 0), gate, since));
        }
    }
    return functions;
}

QSet<QString> builtFunctions()
{
    QSet<QString> functions;
    for (const auto& module : LuaAPIRegistry::modules()) {
        for (const auto& function : module.functions)
            functions.insert(QString("%1.%2 [%3] %4")
                                 .arg(module.path, function.name, gate(module), function.since));
    }
    return functions;
}

}

class LuaAPIRegistryTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void isWhatIsPublished()
    {
        const auto published = publishedFunctions();
        const auto built = builtFunctions();
        QStringList wrong;
        for (const auto& function : published - built)
            wrong.append("no longer there: " + function);
        for (const auto& function : built - published)
            wrong.append("new, and not in this test's list: " + function);
        QVERIFY2(wrong.isEmpty(), qPrintable('\n' + wrong.join('\n')));
        QCOMPARE(LuaAPIRegistry::engineVersion(), "1.3.0");
    }

    /// Docs/plugins.md has a row for each module with its permission, in bold where people are
    /// asked.
    void isDescribedForAuthors()
    {
        QStringList expected;
        for (const auto& module : LuaAPIRegistry::modules()) {
            auto permission = module.permission ? '`' + *module.permission + '`' : QString();
            if (PluginPermissionRegistry::highestLevel(QStringList(module.permission.value_or("")))
                >= PluginPermissionLevel::Sensitive)
                permission = "**" + permission + "**";
            expected.append(module.path + ' ' + permission);
        }
        expected.sort();

        QStringList rows;
        static const QRegularExpression row(
            "^\\| \\[`(.+)`\\]\\(api/\\1\\.lua\\) \\| .+ \\| ?([^ ]*) ?\\|$",
            QRegularExpression::MultilineOption);
        const auto page = QString::fromUtf8(
            Files::contents(qEnvironmentVariable("TEVOLTA_SOURCES") + "/Docs/plugins.md"));
        for (auto found = row.globalMatch(page); found.hasNext();) {
            const auto match = found.next();
            rows.append("app." + match.captured(1) + ' ' + match.captured(2));
        }
        rows.sort();
        QCOMPARE(rows, expected);
    }
};

QTEST_APPLESS_MAIN(LuaAPIRegistryTest)
#include "LuaAPIRegistryTest.moc"
