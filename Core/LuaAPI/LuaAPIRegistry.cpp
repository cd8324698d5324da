#include "Core/LuaAPI/LuaAPIRegistry.h"

#include "Core/Data/VersionComparator.h"
#include "Core/LuaAPI/LuaAPIModules.h"

// None of these is ever destroyed: plugins may still run while the process exits.

const QList<LuaAPIModule>& LuaAPIRegistry::modules()
{
    static const auto* modules = new QList<LuaAPIModule> { apiModule(), pluginModule(), logModule(),
        jsonModule(), stringModule(), dateModule(), regexModule(), settingsModule(), utiModule(),
        urlModule(), csvModule(), xmlModule(), colorModule(), pathModule(), i18nModule(),
        contextModule(), notificationModule(), dialogModule(), progressModule(), threadModule(),
        plistModule(), defaultsModule(), archiveModule(), cryptoModule(), xattrModule(),
        trashModule(), metadataModule(), fileModule(), httpModule(), imageModule(), pdfModule(),
        ocrModule(), qrcodeModule(), shareModule(), shortcutsModule(), finderModule(),
        keychainModule(), appleScriptModule(), keyboardModule(), mouseModule(), clipboardModule(),
        shellModule(), databaseModule(), notificationObserveModule(), systemModule(),
        applicationModule(), processModule(), wakelockModule(), bluetoothModule(), windowModule(),
        windowElementModule(), locationModule(), networkModule(), powerModule(), screenModule(),
        audioModule(), watcherModule(), timerModule(), chooserModule(), webViewModule(),
        dockModule(), hotkeyModule(), statusBarModule(), webSocketModule() };
    return *modules;
}

const QMap<QString, QString>& LuaAPIRegistry::functionIndex()
{
    static const auto* index = [] {
        auto* index = new QMap<QString, QString>;
        for (const auto& module : modules()) {
            for (const auto& function : module.functions)
                index->insert(module.path + '.' + function.name, function.since);
        }
        return index;
    }();
    return *index;
}

const QString& LuaAPIRegistry::engineVersion()
{
    static const auto* version = [] {
        auto* highest = new QString("1.2.0");
        for (const auto& since : functionIndex()) {
            if (VersionComparator::isLess(*highest, since))
                *highest = since;
        }
        return highest;
    }();
    return *version;
}
