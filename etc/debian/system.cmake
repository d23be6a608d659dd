# Debian has these files outside of /usr, or where only packages may write.
set(root ${CPACK_TEMPORARY_DIRECTORY})
file(RENAME ${root}/usr/etc ${root}/etc)
file(COPY ${CMAKE_CURRENT_LIST_DIR}/quirn.service DESTINATION ${root}/usr/lib/systemd/system)
