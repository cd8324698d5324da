# Compiles through ccache where it is installed. The settings let it store files that use a
# precompiled header, and find them again in another clone.
find_program(CCACHE_PROGRAM ccache)
if(CCACHE_PROGRAM)
    foreach(language C CXX)
        set(CMAKE_${language}_COMPILER_LAUNCHER
            env CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime
            CCACHE_NOHASHDIR=1 CCACHE_PCH_EXTSUM=1 CCACHE_BASEDIR=${CMAKE_SOURCE_DIR}
            ${CCACHE_PROGRAM})
    endforeach()
endif()

# The compiler never writes the same precompiled header twice, byte for byte. So each one gets a
# name for its contents beside it, which the cache compares instead.
function(name_precompiled_headers)
    foreach(target ${ARGN})
        get_target_property(headers ${target} PRECOMPILE_HEADERS)
        get_target_property(folder ${target} BINARY_DIR)
        if(headers)
            file(CONFIGURE OUTPUT "${folder}/CMakeFiles/${target}.dir/cmake_pch.hxx.gch.sum"
                CONTENT "${headers} Qt ${Qt6_VERSION} ${CMAKE_CXX_COMPILER_VERSION} ${CMAKE_BUILD_TYPE} ${TEVOLTA_SANITIZER}")
        endif()
    endforeach()
endfunction()
