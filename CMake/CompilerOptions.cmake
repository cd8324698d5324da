set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_CXX_FLAGS_DEBUG "-O0 -g1")

# Designated initialisers name what differs from the defaults; the rest isn't missing.
add_compile_options(-Wall -Wextra -Wno-missing-field-initializers -fpch-preprocess)
add_compile_definitions(QT_NO_KEYWORDS QT_NO_CAST_FROM_BYTEARRAY)

# Programs link whole layers and keep only the libraries that they really use.
add_link_options(-Wl,--as-needed)

find_program(MOLD_PROGRAM mold)
if(MOLD_PROGRAM)
    # Without pages of their own, mold places variables of threads so that a program of an unlucky
    # size can't be loaded.
    add_link_options(-fuse-ld=mold -Wl,-z,separate-code)
endif()

set(TEVOLTA_SANITIZER "" CACHE STRING "Sanitizers to build with")
if(TEVOLTA_SANITIZER)
    add_compile_options(-fsanitize=${TEVOLTA_SANITIZER} -fno-omit-frame-pointer)
    add_link_options(-fsanitize=${TEVOLTA_SANITIZER})
endif()
