# Each package is newer than those before it, so that apt-get installs it in their place.
string(TIMESTAMP now "%Y%m%d%H%M" UTC)
string(APPEND CPACK_PACKAGE_VERSION "+${now}")
