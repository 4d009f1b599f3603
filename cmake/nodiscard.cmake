# A failure that nobody looks at doesn't compile. The system's std::expected can be dropped without a word, so velmo
# is compiled with a copy of its header that says [[nodiscard]].
set(expected "${CMAKE_BINARY_DIR}/include/expected")
find_file(SYSTEM_EXPECTED expected PATHS ${CMAKE_CXX_IMPLICIT_INCLUDE_DIRECTORIES} NO_DEFAULT_PATH REQUIRED)
file(READ "${SYSTEM_EXPECTED}" header)
string(REGEX REPLACE "\n( +)class expected([\n<])" "\n\\1class [[nodiscard]] expected\\2" header "${header}")
if(NOT header MATCHES "class \\[\\[nodiscard\\]\\] expected<")
  message(FATAL_ERROR "${SYSTEM_EXPECTED} looks different: see cmake/nodiscard.cmake")
endif()
file(CONFIGURE OUTPUT "${expected}" CONTENT "${header}" @ONLY)
include_directories(SYSTEM "${CMAKE_BINARY_DIR}/include")
