# Puts the bundle where only root can change it: the root helper serves no other copy.
set(CMAKE_INSTALL_DEFAULT_DIRECTORY_PERMISSIONS
    OWNER_READ OWNER_WRITE OWNER_EXECUTE GROUP_READ GROUP_EXECUTE WORLD_READ WORLD_EXECUTE)
set(installationFolder "/opt/net.brenlow.Tevolta.pro")
install(DIRECTORY "${CMAKE_BINARY_DIR}/Tevolta Pro.app"
    DESTINATION "${installationFolder}" USE_SOURCE_PERMISSIONS)
install(CODE "
    set(bundle \"\$ENV{DESTDIR}${installationFolder}/Tevolta Pro.app\")
    execute_process(COMMAND chmod -R u=rwX,go=rX \"\${bundle}\" COMMAND_ERROR_IS_FATAL ANY)
    execute_process(COMMAND id -u OUTPUT_VARIABLE user OUTPUT_STRIP_TRAILING_WHITESPACE)
    if(user EQUAL 0)
        execute_process(COMMAND chown -R 0:0 \"\${bundle}\" COMMAND_ERROR_IS_FATAL ANY)
    endif()")
