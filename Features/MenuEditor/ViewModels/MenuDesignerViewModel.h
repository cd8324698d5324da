#pragma once

#include "Core/Data/MenuItem.h"
#include "Platform/Base/Queues/Rx.h"

#include <variant>

class MenuDataSource;

/// Carries out what the designer's buttons, keys and menus ask for, and tells what has to follow.
class MenuDesignerViewModel {
public:
    MenuDesignerViewModel();

    /// A search made before isn't applied to it.
    void setDataSource(std::shared_ptr<MenuDataSource> dataSource);
    const std::shared_ptr<MenuDataSource>& dataSource() const { return m_dataSource; }

    // Fed by the designer.
    const Subject<std::monostate> restoreDefaultsTapped;
    const Subject<QString> searchTextInput;
    const Subject<MenuItem> removeMenuItem;
    const Subject<QList<MenuItem>> removeMenuItems;
    const Subject<MenuItem> resetMenuItemToDefault;
    /// The selected row's item; none for no row and for several.
    const Subject<std::optional<MenuItem>> itemSelected;
    /// The id of a new item, which still has the name of its kind.
    const Subject<qint64> nameWanted;

    // For those around it.
    /// The item that the inspector shows is about to change or to go.
    const Subject<std::monostate> clearInspectorForDeletion;
    const Subject<MenuItem> didResetMenuItem;
    /// A search shows other rows, with all groups open.
    const Subject<std::monostate> reload;
    /// Items were removed or reset, or should have been.
    const Subject<std::monostate> itemsChanged;
    const Subject<std::monostate> restoreDefaultsConfirmation;

private:
    void search(const QString& text);
    void remove(const MenuItem& item);
    void remove(const QList<MenuItem>& items);
    void reset(const MenuItem& item);

    std::shared_ptr<MenuDataSource> m_dataSource;
    QString m_searchText;
    DisposeBag m_disposeBag;
};
