# Whose copyright notices the program shows: everything that is linked or copied into it. The build fails when a library
# is missing here, or its notice there.
set(notices
  libtgowt-dev libboost1.81-dev ca-certificates # copied into it
  libabsl20220623 libc6 libfmt9 libgcc-s1 libgif7 libglib2.0-0 libice6 libicu72 libjpeg62-turbo libopus0 libpulse0 libqrencode4
  libqt6core6 libqt6dbus6 libqt6gui6 libqt6network6 libqt6qml6 libqt6quick6 libqt6quicktemplates2-6 libqt6svg6 libsecret-1-0 libsimdjson14 libsm6
  libsrtp2-1 libssl3 libstdc++6 libvpx7 libwayland-client0 libx11-6 libxcb1 libxcb-screensaver0 libxcomposite1 libxdamage1
  libxext6 libxfixes3 libxrandr2 libxtst6 libzip4 zlib1g)

function(velmo_notices target program)
  get_target_property(sqlcipher sqlcipher SOURCES)
  set(text "${CMAKE_CURRENT_BINARY_DIR}/notices.txt")
  add_custom_command(OUTPUT "${text}"
    COMMAND "${CMAKE_SOURCE_DIR}/cmake/notices" write "${text}" ${notices} "SQLCipher=BSD-3-Clause=${sqlcipher}" "Lucide=ISC AND MIT=${lucide}/LICENSE"
    DEPENDS "${CMAKE_SOURCE_DIR}/cmake/notices" "${CMAKE_CURRENT_LIST_DIR}/notices.cmake"
    VERBATIM)
  qt_add_resources(${target} notices PREFIX / BASE "${CMAKE_CURRENT_BINARY_DIR}" FILES "${text}")
  add_custom_command(TARGET ${program} POST_BUILD
    COMMAND "${CMAKE_SOURCE_DIR}/cmake/notices" check $<TARGET_FILE:${program}> $<TARGET_FILE:velmo-pulse> -- ${notices} VERBATIM)
endfunction()
