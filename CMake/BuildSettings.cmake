# Settings of a build. They reach the programs through the Info.plist of their bundle.
set(TEVOLTA_WEBSITE_URL "https://example.invalid/" CACHE STRING "Web site; ends with a slash")
set(TEVOLTA_ISSUES_URL "https://example.invalid/issues" CACHE STRING "Where users report problems")
set(TEVOLTA_EXTERNAL_IP_URL "https://api.ipify.org" CACHE STRING
    "Answers a plain GET with the caller's public address")
set(TEVOLTA_GEOCODER_URL "" CACHE STRING
    "Finds places for plugins, as Nominatim does; none when empty")
set(TEVOLTA_CRASH_REPORT_DSN "CRASH_REPORT_DSN" CACHE STRING
    "Crash reports go here: https://KEY@HOST/PROJECT; none with the placeholder")
set(TEVOLTA_ANALYTICS_APP_ID "ANALYTICS_APP_ID" CACHE STRING
    "Identifies the program in usage signals; none are sent with the placeholder")
set(TEVOLTA_ANALYTICS_URL "" CACHE STRING "Usage signals go here; none when empty")
set(TEVOLTA_APPCAST_URL "" CACHE STRING "List of the published versions; no updates when empty")
set(TEVOLTA_UPDATE_KEY "" CACHE STRING "Public Ed25519 key of the publisher, in Base64")
set(TEVOLTA_UPDATE_INTERVAL 86400 CACHE STRING "Seconds between automatic update checks")
set(TEVOLTA_STORE_URL "" CACHE STRING "Plugin store, without a slash at the end; none when empty")

# Fills in the Info.plist.in of the current folder for the bundle with these contents.
function(configure_information_list contents)
    get_cmake_property(settings CACHE_VARIABLES)
    list(FILTER settings INCLUDE REGEX "^TEVOLTA_")
    foreach(setting IN LISTS settings)
        # Addresses may have several parameters.
        string(REPLACE "&" "&amp;" ${setting} "${${setting}}")
    endforeach()
    configure_file(Info.plist.in "${contents}/Info.plist")
endfunction()
