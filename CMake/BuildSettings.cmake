# Settings of a build. They reach the programs through the Info.plist of their bundle.
set(TEVOLTA_WEBSITE_URL "https://example.invalid/" CACHE STRING "Web site; ends with a slash")
set(TEVOLTA_ISSUES_URL "https://example.invalid/issues" CACHE STRING "Where users report problems")
set(TEVOLTA_EXTERNAL_IP_URL "https://api.ipify.org" CACHE STRING
    "Answers a plain GET with the caller's public address")
