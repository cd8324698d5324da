# The bundle that this build makes.
set(TEVOLTA_BUNDLE "${CMAKE_BINARY_DIR}/Tevolta Pro.app/Contents")
set(TEVOLTA_EXTENSION_BUNDLE "${TEVOLTA_BUNDLE}/PlugIns/Tevolta Plugin.appex/Contents")

# Makes one library of the sources of the current folder, nested folders included.
function(add_layer name)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp *.h)
    list(FILTER sources EXCLUDE REGEX "/main\\.cpp$")
    add_library(${name} STATIC ${sources})
    target_include_directories(${name} PUBLIC "${CMAKE_SOURCE_DIR}")
    set_property(GLOBAL APPEND PROPERTY TEVOLTA_LAYERS ${name})
endfunction()
