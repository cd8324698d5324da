/*
 * Declares functions that share one signature: they take the API of the calling plugin and the
 * arguments of the call, and answer with a LuaResult, so a failure can travel back as a result.
 * The namespace declares no state.
 */
#pragma once

#include "Core/LuaAPI/LuaAPIModule.h"

/// The functions of `app.crypto` that encrypt, decrypt, sign and verify.
namespace CipherFunctions {

LuaResult aesEncrypt(LuaPluginAPI& api, const LuaArguments& arguments);
LuaResult aesDecrypt(LuaPluginAPI& api, const LuaArguments& arguments);
LuaResult rsaGenerateKeyPair(LuaPluginAPI& api, const LuaArguments& arguments);
LuaResult rsaEncrypt(LuaPluginAPI& api, const LuaArguments& arguments);
LuaResult rsaDecrypt(LuaPluginAPI& api, const LuaArguments& arguments);
LuaResult rsaSign(LuaPluginAPI& api, const LuaArguments& arguments);
LuaResult rsaVerify(LuaPluginAPI& api, const LuaArguments& arguments);
LuaResult ecdsaSign(LuaPluginAPI& api, const LuaArguments& arguments);
LuaResult ecdsaVerify(LuaPluginAPI& api, const LuaArguments& arguments);

}
