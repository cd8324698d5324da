#include "App/AppDelegate.h"

#include "App/EditMenu.h"
#include "App/MainWindowController.h"
#include "App/WindowMenu.h"
#include "Core/Data/WebsiteURL.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Programs/Workspace.h"
#include "Platform/Desktop/Windows/XDisplay.h"

namespace {

/// With the letter that opens the menu together with Alt: a Chinese title names it at its end.
QString withLetter(const QString& title, QChar letter)
{
    const auto place = title.indexOf(letter);
    return place < 0 ? title + QStringLiteral("(&") + letter + ')'
                     : QString(title).insert(place, '&');
}

void openInBrowser(const QString& address)
{
    if (WebsiteURL::isConfigured(address))
        Workspace::shared().openURL(address);
}

}

void AppDelegate::setupMainMenu()
{
    auto application = std::make_unique<QMenu>("Tevolta Pro");
    application->addAction(localized("关于 Tevolta Pro"), this, &AppDelegate::showAboutPanel);
    application->addSeparator();
    application->addAction(
        localized("设置..."), QKeySequence("Ctrl+,"), this, &AppDelegate::showPreferencesWindow);
    application->addSeparator();
    application->addAction(
        localized("隐藏 Tevolta Pro"), QKeySequence("Ctrl+H"), this, &AppDelegate::hide);
    application
        ->addAction(
            localized("隐藏其他"), QKeySequence("Ctrl+Alt+H"), this, &AppDelegate::hideOthers)
        ->setEnabled(XDisplay::hasAllWindows());
    application->addAction(localized("显示全部"), this, &AppDelegate::showAll);
    application->addSeparator();
    application->addAction(
        localized("退出 Tevolta Pro"), QKeySequence("Ctrl+Q"), this, &AppDelegate::quit);

    auto edit = std::make_unique<EditMenu>([this]() -> EditCommandTarget* {
        // Seen from another window, an undo in the editor would go unnoticed.
        return m_mainWindowController && m_mainWindowController->window().isActiveWindow()
            ? &m_mainWindowController->tabViewController()
            : nullptr;
    });
    auto window = std::make_unique<WindowMenu>([this] { return m_windowRules.openWindows(); });

    auto help = std::make_unique<QMenu>(localized("帮助"));
    const auto addPage = [&](const QString& title, const QString& page,
                             const QKeySequence& shortcut = {}) {
        auto* entry = help->addAction(title, shortcut, this, [this, page] { openDocPage(page); });
        entry->setVisible(WebsiteURL::isConfigured(WebsiteURL::docs(page)));
    };
    addPage(localized("使用说明"), "getting-started", QKeySequence("Ctrl+?"));
    addPage(localized("菜单编辑器指南"), "menu-editor");
    addPage(localized("设置说明"), "settings");
    addPage(localized("常见问题"), "faq");
    help->addSeparator();
    addPage(localized("插件开发"), "quickstart");
    help->addSeparator();
    help->addAction(localized("重新观看引导"), this, &AppDelegate::replayOnboarding);
    help->addSeparator();
    help->addAction(localized("问题反馈"), this, &AppDelegate::openFeedbackPage)
        ->setVisible(WebsiteURL::isConfigured(WebsiteURL::issues()));

    const auto add = [this](std::unique_ptr<QMenu> menu, char letter) {
        menu->setTitle(withLetter(menu->title(), letter));
        m_menus.push_back(std::move(menu));
    };
    add(std::move(application), 'T');
    add(std::move(edit), 'E');
    add(std::move(window), 'W');
    add(std::move(help), 'H');

    // Windows without a menu bar obey the same shortcuts.
    connect(&m_windowRules, &WindowRules::activated, this, [this](QWidget* window) {
        const auto hasMenuBar
            = m_mainWindowController && window == &m_mainWindowController->window();
        if (hasMenuBar || window->actions().contains(m_menus.front()->actions().constFirst()))
            return;
        for (const auto& menu : m_menus)
            window->addActions(menu->actions());
    });
}

void AppDelegate::openDocPage(const QString& page) { openInBrowser(WebsiteURL::docs(page)); }

void AppDelegate::openFeedbackPage() { openInBrowser(WebsiteURL::issues()); }
