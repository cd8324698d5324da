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

# What `pkexec` says when it asks for the administrator's password. Somebody may type it for an
# account that isn't theirs.
set(helperQuestion "${CMAKE_BINARY_DIR}/net.brenlow.Tevolta.pro.policy")
file(CONFIGURE OUTPUT "${helperQuestion}" @ONLY CONTENT [[<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE policyconfig PUBLIC "-//freedesktop//DTD PolicyKit Policy Configuration 1.0//EN"
    "http://www.freedesktop.org/standards/PolicyKit/1/policyconfig.dtd">
<policyconfig>
  <action id="net.brenlow.Tevolta.pro.install-helper">
    <description>Install the root helper of Tevolta Pro</description>
    <description xml:lang="zh">安装 Tevolta Pro 的 Root 权限助手</description>
    <message>Tevolta Pro needs its root helper. With it, this account can do everything as root from now on, without a password.</message>
    <message xml:lang="zh">Tevolta Pro 需要安装 Root 权限助手。此后，这个用户无需密码就能以 root 身份执行任何操作。</message>
    <defaults>
      <allow_any>auth_admin</allow_any>
      <allow_inactive>auth_admin</allow_inactive>
      <allow_active>auth_admin</allow_active>
    </defaults>
    <annotate key="org.freedesktop.policykit.exec.path">@installationFolder@/Tevolta Pro.app/Contents/Library/LaunchServices/install-helper</annotate>
  </action>
</policyconfig>
]])
install(FILES "${helperQuestion}" DESTINATION "/usr/share/polkit-1/actions")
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
