#pragma once

#include "Core/Actions/MenuBuilder.h"
#include "Core/Data/MenuItem.h"
#include "Core/UI/Menu.h"
#include "Platform/Base/Files/MountedVolumes.h"
#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Desktop/Windows/UserRequest.h"
#include "Tevolta_Plugin/FileManagerHost.h"
#include "Tevolta_Plugin/MenuPictures.h"

#include <optional>
#include <QObject>
#include <QSet>

/// Answers the file manager: which folders have a menu, what the menu holds, and who carries out a
/// chosen entry. Requests work on a copy of the stored menu, never on the database. Belongs to the
/// main thread.
class FinderSync : public QObject {
public:
    FinderSync(FileManagerHost& host, MenuPictures& pictures);

    /// The menu for the host's selection; nothing when no item is meant for it.
    std::optional<Menu> menu();
    /// Hands the chosen item to the application.
    void executeMenuItem(qint64 tag, bool isDirectoryShown = false,
        UserRequest::Clock::time_point clicked = UserRequest::Clock::now());

    QString toolbarItemName() const;
    QString toolbarItemToolTip() const;

private:
    struct MenuCache {
        QList<MenuItem> topLevel;
        MenuBuilder builder;
        bool isEnabled;
    };

    void loadMenuCache();
    void writePictures(const MenuEntry& entry);
    std::optional<Menu> buildMenu() const;

    void handleAppSettingChanged();
    void handleDiskDidMount(const QString& folder);
    void handleDiskDidUnmount(const QString& folder);
    bool isServed(const QString& volume) const;

    // FinderSync+Delegation.cpp
    void delegateToMainApp(
        qint64 itemId, const MenuContext& context, UserRequest::Clock::time_point clicked);
    void ensureMainAppRunning();

    FileManagerHost& m_host;
    MenuPictures& m_pictures;
    QSet<QString> m_directoryURLs;
    std::optional<MenuCache> m_cache;
    /// False until the database could be read.
    bool m_isMenuKnown = false;
    DisposeBag m_disposeBag;
};
