#pragma once

#include "Core/LuaAPI/LuaAPIModule.h"

// Every module of the plugin API, in the order in which they are installed. Each has a source file
// of its own and is built on first use.

const LuaAPIModule& apiModule();
const LuaAPIModule& pluginModule();
const LuaAPIModule& logModule();
const LuaAPIModule& jsonModule();
const LuaAPIModule& stringModule();
const LuaAPIModule& dateModule();
const LuaAPIModule& regexModule();
const LuaAPIModule& settingsModule();
const LuaAPIModule& utiModule();
const LuaAPIModule& urlModule();
const LuaAPIModule& csvModule();
const LuaAPIModule& xmlModule();
const LuaAPIModule& colorModule();
const LuaAPIModule& pathModule();
const LuaAPIModule& i18nModule();
const LuaAPIModule& contextModule();
const LuaAPIModule& notificationModule();
const LuaAPIModule& dialogModule();
const LuaAPIModule& progressModule();
const LuaAPIModule& threadModule();
const LuaAPIModule& plistModule();
const LuaAPIModule& defaultsModule();
const LuaAPIModule& archiveModule();
const LuaAPIModule& cryptoModule();
const LuaAPIModule& xattrModule();
const LuaAPIModule& trashModule();
const LuaAPIModule& metadataModule();
const LuaAPIModule& fileModule();
const LuaAPIModule& httpModule();
const LuaAPIModule& imageModule();
const LuaAPIModule& pdfModule();
const LuaAPIModule& ocrModule();
const LuaAPIModule& qrcodeModule();
const LuaAPIModule& shareModule();
const LuaAPIModule& shortcutsModule();
const LuaAPIModule& finderModule();
const LuaAPIModule& keychainModule();
const LuaAPIModule& appleScriptModule();
const LuaAPIModule& keyboardModule();
const LuaAPIModule& mouseModule();
const LuaAPIModule& clipboardModule();
const LuaAPIModule& shellModule();
const LuaAPIModule& databaseModule();
const LuaAPIModule& notificationObserveModule();
const LuaAPIModule& systemModule();
const LuaAPIModule& applicationModule();
const LuaAPIModule& processModule();
const LuaAPIModule& wakelockModule();
const LuaAPIModule& bluetoothModule();
const LuaAPIModule& windowModule();
const LuaAPIModule& windowElementModule();
const LuaAPIModule& locationModule();
const LuaAPIModule& networkModule();
const LuaAPIModule& powerModule();
const LuaAPIModule& screenModule();
const LuaAPIModule& audioModule();
const LuaAPIModule& watcherModule();
const LuaAPIModule& timerModule();
const LuaAPIModule& chooserModule();
const LuaAPIModule& webViewModule();
const LuaAPIModule& dockModule();
const LuaAPIModule& hotkeyModule();
const LuaAPIModule& statusBarModule();
const LuaAPIModule& webSocketModule();
