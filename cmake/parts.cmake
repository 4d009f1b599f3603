# What a folder of velmo is made of. The same shape everywhere:
#   NAME/*.cpp         the library velmo-NAME, together with the FOLDERS that it names
#   NAME/tests/*.cpp   NAME-tests, on GoogleTest
#   NAME/fuzz/*.cpp    one fuzz target each, named after its file
#   NAME/bench/*.cpp   NAME-bench, run by './dev bench NAME'
include(GoogleTest)
find_package(GTest)

# What every test runs with. Memory that was freed is overwritten: whoever still uses it fails at once.
set(VELMO_TEST_PROPERTIES TIMEOUT 900 ENVIRONMENT MALLOC_PERTURB_=64)

# The programs are built where these are missing. Tests and benchmarks are configured there too, but can't be built.
foreach(needed GTest::gmock GTest::gmock_main)
  if(NOT TARGET ${needed})
    add_library(${needed} INTERFACE IMPORTED GLOBAL)
  endif()
endforeach()

# velmo_library(NAME USES LIBRARY... [FOLDERS FOLDER...]): what it USES may be called by its users too.
function(velmo_library name)
  cmake_parse_arguments(arg "" "" "USES;FOLDERS" ${ARGN})
  list(TRANSFORM arg_FOLDERS APPEND "/*.cpp")
  file(GLOB sources CONFIGURE_DEPENDS *.cpp ${arg_FOLDERS})
  add_library(velmo-${name} STATIC ${sources})
  target_include_directories(velmo-${name} PUBLIC "${CMAKE_SOURCE_DIR}")
  target_link_libraries(velmo-${name} PUBLIC ${arg_USES})
endfunction()

# Leaves out the test files that VELMO_TESTS doesn't ask for, unless none would be left.
function(velmo_chosen_tests tests)
  set(chosen ${${tests}})
  list(FILTER chosen INCLUDE REGEX "/tests/(${VELMO_TESTS})")
  if(chosen)
    foreach(source IN LISTS ${tests})
      file(STRINGS "${source}" cases REGEX "^TEST" LIMIT_COUNT 1)
      if(NOT cases)
        list(APPEND chosen "${source}") # what several of them use
      endif()
    endforeach()
    list(REMOVE_DUPLICATES chosen)
    set(${tests} ${chosen} PARENT_SCOPE)
  endif()
endfunction()

# velmo_tests(NAME [USES LIBRARY...] [LIVE FILTER]): tests, fuzz targets and benchmark of the library in this folder.
# LIVE are the tests that talk to other calling programs. These fall behind for good when they get too little processor
# time, so CTest runs fewer tests beside them.
function(velmo_tests name)
  cmake_parse_arguments(arg "" "LIVE" "USES" ${ARGN})
  file(GLOB tests CONFIGURE_DEPENDS tests/*.cpp)
  if(VELMO_TESTS)
    velmo_chosen_tests(tests)
  endif()
  if(tests)
    add_executable(${name}-tests ${tests})
    target_link_libraries(${name}-tests PRIVATE velmo-${name} ${arg_USES} GTest::gmock_main)
    set(discover ${name}-tests TEST_PREFIX ${name}/ DISCOVERY_MODE PRE_TEST)
    set(properties PROPERTIES ${VELMO_TEST_PROPERTIES})
    if(arg_LIVE)
      gtest_discover_tests(${discover} TEST_FILTER "${arg_LIVE}" ${properties} PROCESSORS 4)
      list(APPEND discover TEST_FILTER "-${arg_LIVE}")
    endif()
    gtest_discover_tests(${discover} ${properties})
  endif()

  file(GLOB benches CONFIGURE_DEPENDS bench/*.cpp)
  if(benches)
    add_executable(${name}-bench ${benches})
    target_link_libraries(${name}-bench PRIVATE velmo-${name} ${arg_USES})
  endif()

  file(GLOB targets CONFIGURE_DEPENDS fuzz/*.cpp)
  if(targets AND VELMO_SANITIZE)
    foreach(source IN LISTS targets)
      cmake_path(GET source STEM target)
      add_executable(fuzz-${target} ${source})
      target_link_libraries(fuzz-${target} PRIVATE velmo-${name} ${arg_USES})
      target_link_options(fuzz-${target} PRIVATE -fsanitize=fuzzer)
      add_dependencies(fuzzers fuzz-${target})
      add_test(NAME fuzz/${target} COMMAND fuzz-${target} -max_total_time=5 -timeout=5 -rss_limit_mb=1024 -verbosity=0)
      set_tests_properties(fuzz/${target} PROPERTIES LABELS fuzz TIMEOUT 60)
    endforeach()
  endif()
endfunction()

if(VELMO_SANITIZE)
  add_custom_target(fuzzers)
endif()

# velmo_module(NAME LIBRARY LIBRARY SOURCES FILE... USES LIBRARY...): velmo-NAME.so beside the program, which the
# LIBRARY loads when it is first needed. What it uses is no part of the program's start.
function(velmo_module name)
  cmake_parse_arguments(arg "" "LIBRARY" "SOURCES;USES" ${ARGN})
  add_library(velmo-${name} MODULE ${arg_SOURCES})
  target_include_directories(velmo-${name} PRIVATE "${CMAKE_SOURCE_DIR}")
  target_link_libraries(velmo-${name} PRIVATE ${arg_USES})
  set_target_properties(velmo-${name} PROPERTIES PREFIX "" LIBRARY_OUTPUT_DIRECTORY "${CMAKE_BINARY_DIR}")
  add_dependencies(${arg_LIBRARY} velmo-${name})
endfunction()
