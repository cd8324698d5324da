# The bundle that this build makes.
set(TEVOLTA_BUNDLE "${CMAKE_BINARY_DIR}/Tevolta Pro.app/Contents")
set(TEVOLTA_EXTENSION_BUNDLE "${TEVOLTA_BUNDLE}/PlugIns/Tevolta Plugin.appex/Contents")

# Builds the bundle alone, without tests and trial programs.
add_custom_target(Bundle)

# Puts a program or library into this folder.
function(add_to_bundle target folder)
    set_target_properties(${target} PROPERTIES
        RUNTIME_OUTPUT_DIRECTORY "${folder}" LIBRARY_OUTPUT_DIRECTORY "${folder}")
    add_dependencies(Bundle ${target})
endfunction()

# No moc needs what other libraries build. Otherwise each layer waits until the one below is complete.
set(CMAKE_AUTOGEN_ORIGIN_DEPENDS OFF)

# Lets moc look for new classes when a file has joined the sources; by itself it waits until one of
# the known files changes.
function(scan_again_with_new_files target)
    get_target_property(sources ${target} SOURCES)
    set(list "${CMAKE_CURRENT_BINARY_DIR}/${target}.sources")
    set(known "")
    if(EXISTS "${list}")
        file(READ "${list}" known)
    endif()
    if(NOT known STREQUAL sources)
        file(REMOVE "${CMAKE_CURRENT_BINARY_DIR}/${target}_autogen/timestamp")
        file(WRITE "${list}" "${sources}")
    endif()
endfunction()

# Makes one library of the sources of the current folder, nested folders included.
function(add_layer name)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp *.h)
    list(FILTER sources EXCLUDE REGEX "/main\\.cpp$")
    add_library(${name} STATIC ${sources})
    set_target_properties(${name} PROPERTIES AUTOMOC ON)
    scan_again_with_new_files(${name})
    target_include_directories(${name} PUBLIC "${CMAKE_SOURCE_DIR}")
    set_property(GLOBAL APPEND PROPERTY TEVOLTA_LAYERS ${name})
endfunction()
