/*
 * Reads one setting of the main bundle and gives an empty string when there is none.
 */
#include "Core/LuaAPI/NetworkAPIEndpoint.h"

#include "Platform/Base/Bundle.h"

QString NetworkAPIEndpoint::externalIP()
{
    return Bundle::main().setting("TEVOLTA_EXTERNAL_IP_URL").value_or(QString());
}
