# Puts the bundle where only root can change it: the root helper serves no other copy.
set(CMAKE_INSTALL_DEFAULT_DIRECTORY_PERMISSIONS
    OWNER_READ OWNER_WRITE OWNER_EXECUTE GROUP_READ GROUP_EXECUTE WORLD_READ WORLD_EXECUTE)
set(installationFolder "/opt/net.brenlow.Tevolta.pro")
install(DIRECTORY "${CMAKE_BINARY_DIR}/Tevolta Pro.app"
    DESTINATION "${installationFolder}" USE_SOURCE_PERMISSIONS)

# The application menu's entry. The program's path holds a blank.
set(applicationEntry "${CMAKE_BINARY_DIR}/net.brenlow.Tevolta.pro.desktop")
file(CONFIGURE OUTPUT "${applicationEntry}" @ONLY CONTENT "[Desktop Entry]
Type=Application
Name=Tevolta Pro
Comment=Design the file manager's right-click menu
Comment[zh]=设计文件管理器的右键菜单
Exec=\"@installationFolder@/Tevolta Pro.app/Contents/Linux/Tevolta_Pro\"
Icon=@installationFolder@/Tevolta Pro.app/Contents/Resources/Images/AppIcon.svg
Categories=Utility;
StartupWMClass=Tevolta Pro
SingleMainWindow=true
")
install(FILES "${applicationEntry}" DESTINATION "/usr/local/share/applications")
install(CODE "
    set(bundle \"\$ENV{DESTDIR}${installationFolder}/Tevolta Pro.app\")
    execute_process(COMMAND chmod -R u=rwX,go=rX \"\${bundle}\" COMMAND_ERROR_IS_FATAL ANY)
    execute_process(COMMAND id -u OUTPUT_VARIABLE user OUTPUT_STRIP_TRAILING_WHITESPACE)
    if(user EQUAL 0)
        execute_process(COMMAND chown -R 0:0 \"\${bundle}\" COMMAND_ERROR_IS_FATAL ANY)
    endif()
    # The entry that `./run` has made would hide this one and open the other copy.
    execute_process(COMMAND sh -c [[
        [ -z \"\${DESTDIR-}\" ] || exit 0
        home=$(getent passwd \"\${SUDO_USER:-$(id -un)}\" | cut -d: -f6)
        rm -f \"$home/.local/share/applications/net.brenlow.Tevolta.pro.desktop\"]])")
