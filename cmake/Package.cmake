# What a node needs, without compiler and source: `cmake --install build/release --prefix=FOLDER` copies it to a folder, and
# `cpack --config build/release/CPackConfig.cmake` packs it for Debian, with a service for systemd.
set(programs quirn_program quirncheck_program quirnpublish_program quirnserve_program quirnsplit_program start_query_program
             kzncache)
set_target_properties(${programs} PROPERTIES INSTALL_RPATH "$ORIGIN/../lib/quirn")
install(TARGETS ${programs} quirn RUNTIME DESTINATION bin LIBRARY DESTINATION lib/quirn)
install(FILES etc/quirn.yaml DESTINATION etc)

set(debian ${PROJECT_SOURCE_DIR}/etc/debian)
set(CPACK_GENERATOR DEB)
set(CPACK_PACKAGING_INSTALL_PREFIX /usr)
set(CPACK_PACKAGE_DIRECTORY ${PROJECT_BINARY_DIR}/package)
set(CPACK_STRIP_FILES ON)
set(CPACK_PACKAGE_CONTACT "The developers of Quirn <quirn@example.org>")
set(CPACK_PACKAGE_DESCRIPTION_SUMMARY "Real-time query engine: a node and its commands")
set(CPACK_PACKAGE_DESCRIPTION
    "Quirn answers many small, fast, concurrent queries over read-only data.
Clients send them by HTTP. The queries are compiled on another machine, and
published with the command quirnserve.")
set(CPACK_PROJECT_CONFIG_FILE ${debian}/version.cmake)
set(CPACK_PRE_BUILD_SCRIPTS ${debian}/system.cmake)
set(CPACK_DEBIAN_FILE_NAME DEB-DEFAULT)
set(CPACK_DEBIAN_PACKAGE_SECTION database)
set(CPACK_DEBIAN_PACKAGE_DEPENDS passwd)
set(CPACK_DEBIAN_PACKAGE_RECOMMENDS "curl, rsync") # with which you send commands and queries
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS ON) # all libraries that the programs are linked to
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS_PRIVATE_DIRS ${CMAKE_LIBRARY_OUTPUT_DIRECTORY})
set(CPACK_DEBIAN_PACKAGE_CONTROL_EXTRA ${debian}/conffiles ${debian}/postinst ${debian}/prerm ${debian}/postrm)
include(CPack)
