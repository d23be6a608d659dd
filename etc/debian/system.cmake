# Debian has these files outside of /usr, or where only packages may write.
set(root ${CPACK_TEMPORARY_DIRECTORY})
file(RENAME ${root}/usr/etc ${root}/etc)
file(COPY ${CMAKE_CURRENT_LIST_DIR}/quirn.service DESTINATION ${root}/usr/lib/systemd/system)

# Who may copy the package, and what it was built from.
set(doc ${root}/usr/share/doc/quirn)
file(COPY ${CMAKE_CURRENT_LIST_DIR}/copyright DESTINATION ${doc})
foreach(library rapidjson-dev libxxhash-dev)
  file(READ /usr/share/doc/${library}/copyright text)
  file(APPEND ${doc}/copyright "\n---- ${library}\n\n${text}")
endforeach()
execute_process(COMMAND git log -1 --format=%H WORKING_DIRECTORY ${CMAKE_CURRENT_LIST_DIR} OUTPUT_VARIABLE commit
                OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
execute_process(COMMAND date -R OUTPUT_VARIABLE now OUTPUT_STRIP_TRAILING_WHITESPACE)
file(WRITE ${doc}/changelog "quirn (${CPACK_PACKAGE_VERSION}) stable; urgency=medium\n\n"
     "  * Built from the commit ${commit}\n\n -- ${CPACK_PACKAGE_CONTACT}  ${now}\n")
execute_process(COMMAND gzip -9n ${doc}/changelog)
