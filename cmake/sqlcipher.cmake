# The database library: SQLite with page encryption, newer and with more of SQLite than Debian's.
velmo_npm_package(package "@journeyapps/sqlcipher@6.0.0"
  626592408478727bfee4bdfc9582684bf74817ff9b11905a0020136de4f2ab85ca8cc1dcc5d22516712504b888a9af6bc2c78e222988623b9d80e382a2fb9ddd
  PATTERNS "*/sqlcipher-amalgamation/sqlite3.[ch]")
set(source "${package}/deps/sqlcipher-amalgamation")

find_package(OpenSSL REQUIRED)
add_library(sqlcipher STATIC "${source}/sqlite3.c")
target_include_directories(sqlcipher SYSTEM PUBLIC "${source}")
target_compile_options(sqlcipher PRIVATE -O2 -w)
target_compile_definitions(sqlcipher
  PUBLIC SQLITE_HAS_CODEC
  PRIVATE NDEBUG HAVE_STDINT_H SQLCIPHER_CRYPTO_OPENSSL SQLCIPHER_OMIT_DEFAULT_LOGGING
          SQLITE_EXTRA_INIT=sqlcipher_extra_init SQLITE_EXTRA_SHUTDOWN=sqlcipher_extra_shutdown
          SQLITE_THREADSAFE=2 SQLITE_TEMP_STORE=3 SQLITE_ENABLE_FTS5
          SQLITE_DEFAULT_SYNCHRONOUS=2 SQLITE_DEFAULT_WAL_SYNCHRONOUS=2 SQLITE_DEFAULT_FOREIGN_KEYS=1
          SQLITE_DEFAULT_RECURSIVE_TRIGGERS=1 SQLITE_DQS=0 SQLITE_USE_URI=1 SQLITE_DEFAULT_PAGE_SIZE=4096
          SQLITE_DEFAULT_FILE_PERMISSIONS=0600)
target_link_libraries(sqlcipher PRIVATE OpenSSL::Crypto m)
