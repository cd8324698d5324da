#include "Features/Preferences/Controllers/PreferencesWindowController.h"

#include "Common/Views/MessageView.h"
#include "Common/Views/TabToolBar.h"
#include "Features/About/AboutView.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/SymbolIcon.h"

#include <QLayout>
#include <QStackedWidget>

PreferencesWindowController::PreferencesWindowController()
    : m_toolBar(new TabToolBar(22))
    , m_panes(new QStackedWidget)
{
    m_window.setWindowTitle(localized("设置"));
    m_window.setContextMenuPolicy(Qt::NoContextMenu);
    m_window.addToolBar(m_toolBar);
    m_window.setCentralWidget(m_panes);
    m_panes->setFixedSize(480, 280);
    m_window.layout()->setSizeConstraint(QLayout::SetFixedSize);

    const auto makeUnavailable = [](const QString& title) {
        return new MessageView(
            symbolIcon("gearshape", SystemColor::SecondaryLabel, Symbols::Weight::Light), title,
            localized("此版本还不能更改设置。"));
    };
    addPane("gearshape", localized("通用"), makeUnavailable(localized("通用")));
    addPane("slider.horizontal.3", localized("高级"), makeUnavailable(localized("高级")));
    addPane("info.circle", localized("关于"), new AboutView);
    connect(m_toolBar, &TabToolBar::tabChosen, m_panes, &QStackedWidget::setCurrentIndex);
}

void PreferencesWindowController::showGeneralPane() { showPane(General); }

void PreferencesWindowController::showAdvancedPane() { showPane(Advanced); }

void PreferencesWindowController::showAboutPane() { showPane(About); }

void PreferencesWindowController::addPane(
    const QString& symbol, const QString& title, QWidget* contents)
{
    m_toolBar->addTab(symbolIcon(symbol), title);
    m_panes->addWidget(contents);
}

void PreferencesWindowController::showPane(Pane pane)
{
    m_toolBar->selectTab(pane);
    m_panes->setCurrentIndex(pane);
}
