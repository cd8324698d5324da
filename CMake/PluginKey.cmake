# Plugins are signed for this key: the 32 bytes of an Ed25519 public key in Base64. A release names
# the publisher's; all other builds share a pair, whose private half stays beside their folders.
set(TEVOLTA_PLUGIN_KEY "" CACHE STRING "Public key of signed plugins; empty makes a pair")
set(TEVOLTA_PLUGIN_SIGNING_KEY "${CMAKE_SOURCE_DIR}/build/plugin-key.der")

if(NOT TEVOLTA_PLUGIN_KEY)
    find_program(OPENSSL_PROGRAM openssl REQUIRED)
    if(NOT EXISTS "${TEVOLTA_PLUGIN_SIGNING_KEY}")
        execute_process(COMMAND_ERROR_IS_FATAL ANY COMMAND ${OPENSSL_PROGRAM}
            genpkey -algorithm ed25519 -outform DER -out "${TEVOLTA_PLUGIN_SIGNING_KEY}")
    endif()
    execute_process(COMMAND_ERROR_IS_FATAL ANY
        COMMAND ${OPENSSL_PROGRAM}
            pkey -inform DER -in "${TEVOLTA_PLUGIN_SIGNING_KEY}" -pubout -outform DER
        COMMAND tail -c 32
        COMMAND base64
        OUTPUT_VARIABLE TEVOLTA_PLUGIN_KEY OUTPUT_STRIP_TRAILING_WHITESPACE)
endif()
