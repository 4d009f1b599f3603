# How everything is compiled and linked.
add_compile_options(
  -Wall -Wextra -Werror -Wnon-virtual-dtor -Woverloaded-virtual -Wshadow-uncaptured-local
  $<$<COMPILE_LANGUAGE:CXX>:-ftemplate-backtrace-limit=0> -fdiagnostics-color=always)
add_compile_definitions(QT_NO_KEYWORDS BOOST_ASIO_NO_DEPRECATED)
add_link_options(-fuse-ld=lld-19 -Wl,--as-needed)
if(CMAKE_BUILD_TYPE STREQUAL "Release")
  add_compile_options(-ffunction-sections -fdata-sections -fstack-protector-strong -D_FORTIFY_SOURCE=2)
  add_link_options(-Wl,--gc-sections -Wl,-z,relro,-z,now,-z,pack-relative-relocs)
endif()

# Any undefined behaviour ends the program, and every library tells the fuzzer which way it went.
if(VELMO_SANITIZE)
  add_compile_options("$<$<COMPILE_LANGUAGE:CXX>:-fsanitize=address,undefined,fuzzer-no-link;-fno-sanitize-recover=all;-fno-omit-frame-pointer>")
  add_link_options(-fsanitize=address,undefined)
endif()

# Relative paths in the cache's keys: a clone elsewhere finds what this one has compiled.
find_program(CCACHE ccache)
if(CCACHE)
  set(launcher ${CMAKE_COMMAND} -E env "CCACHE_BASEDIR=${CMAKE_SOURCE_DIR}" CCACHE_NOHASHDIR=1 "${CCACHE}")
  set(CMAKE_C_COMPILER_LAUNCHER ${launcher})
  set(CMAKE_CXX_COMPILER_LAUNCHER ${launcher})
endif()
