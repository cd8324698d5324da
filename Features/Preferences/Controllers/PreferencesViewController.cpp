#include "Features/Preferences/Controllers/PreferencesViewController.h"

#include "Common/Views/DynamicWindowSizeManager.h"
#include "Common/Views/TabToolBar.h"
#include "Features/Preferences/Controllers/PreferencesAboutViewController.h"
#include "Features/Preferences/Controllers/PreferencesAdvancedViewController.h"
#include "Features/Preferences/Controllers/PreferencesDataViewController.h"
#include "Features/Preferences/Controllers/PreferencesDiagnosticsViewController.h"
#include "Features/Preferences/Controllers/PreferencesGeneralViewController.h"
#include "Features/Preferences/Controllers/PreferencesPermissionsViewController.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/SymbolIcon.h"

#include <QEvent>
#include <QMainWindow>
#include <QScreen>
#include <QScrollArea>
#include <QStackedWidget>

PreferencesViewController::PreferencesViewController(QMainWindow& window)
    : m_window(window)
    , m_toolBar(new TabToolBar(22))
{
    // Six English labels need it.
    m_toolBar->setFont(Appearance::font(12));
    m_window.addToolBar(m_toolBar);
}

PreferencesViewController::~PreferencesViewController() = default;

QWidget* PreferencesViewController::makeView() { return m_stack = new QStackedWidget; }

void PreferencesViewController::viewDidLoad()
{
    addPane("gearshape", localized("通用"), std::make_unique<PreferencesGeneralViewController>());
    addPane("slider.horizontal.3", localized("高级"),
        std::make_unique<PreferencesAdvancedViewController>());
    addPane(
        "lock.shield", localized("权限"), std::make_unique<PreferencesPermissionsViewController>());
    addPane("icloud", localized("数据"), std::make_unique<PreferencesDataViewController>());
    addPane(
        "stethoscope", localized("诊断"), std::make_unique<PreferencesDiagnosticsViewController>());
    addPane("info.circle", localized("关于"), std::make_unique<PreferencesAboutViewController>());
    connect(m_toolBar, &TabToolBar::tabChosen, this,
        [this](int tab) { switchToTab(TabIdentifier(tab)); });
}

void PreferencesViewController::addPane(
    const QString& symbol, const QString& title, std::unique_ptr<PreferencesPane> pane)
{
    m_toolBar->addTab(symbolIcon(symbol), title);
    // A small screen may not hold the highest pane.
    auto* scrollArea = new QScrollArea;
    scrollArea->setFrameShape(QFrame::NoFrame);
    scrollArea->setFocusPolicy(Qt::NoFocus);
    scrollArea->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    scrollArea->setWidgetResizable(true);
    scrollArea->setWidget(pane->view());
    pane->view()->installEventFilter(this);
    scrollArea->installEventFilter(this);
    m_stack->addWidget(scrollArea);
    m_panes.push_back(std::move(pane));
}

void PreferencesViewController::switchToTab(TabIdentifier tab)
{
    // The keys would go to the first control of the new pane, unmarked, and Return switch it.
    if (auto* focused = m_window.focusWidget(); focused && m_stack->isAncestorOf(focused))
        focused->clearFocus();
    m_toolBar->selectTab(tab);
    m_stack->setCurrentIndex(tab);
    fitWindow();
}

void PreferencesViewController::commitPendingEdits()
{
    for (const auto& pane : m_panes)
        pane->commitPendingEdits();
}

bool PreferencesViewController::eventFilter(QObject* watched, QEvent* event)
{
    // A text has changed, and may have more lines now.
    if (event->type() == QEvent::LayoutRequest && m_window.isVisible()
        && watched == currentPane().view() && currentPane().height() != m_paneHeight)
        fitWindow();
    // The window has grown. When the desktop's texts become larger, it may have to be lower again.
    // Until the scroll area has heard of its size, it would show the bar that the old one needed.
    auto* scrollArea = qobject_cast<QScrollArea*>(watched);
    if (scrollArea && event->type() == QEvent::Resize && scrollArea->height() >= m_paneHeight) {
        // At the end of its way the window may be a little too low for a moment.
        constexpr auto endOfResizing = std::chrono::milliseconds(300);
        MainQueue::postAfter(this, endOfResizing, [this, scrollArea] {
            // Else it grows anew, after a short look at another pane, and this comes again.
            if (!DynamicWindowSizeManager::isResizing(m_window))
                scrollArea->setVerticalScrollBarPolicy(Qt::ScrollBarAsNeeded);
        });
    }
    return ViewController::eventFilter(watched, event);
}

PreferencesPane& PreferencesViewController::currentPane() const
{
    return *m_panes.at(size_t(m_stack->currentIndex()));
}

void PreferencesViewController::fitWindow()
{
    m_paneHeight = currentPane().height();
    // It is known only while the window is open.
    constexpr int usualTitleBar = 32;
    const auto titleBar = m_window.frameGeometry().height() - m_window.height();
    const auto free = m_window.screen()->availableGeometry().height()
        - (titleBar > 0 ? titleBar : usualTitleBar) - m_toolBar->sizeHint().height();
    const auto height = std::min(m_paneHeight, free);
    // A scroll bar that came while the window grows would narrow the texts and so stay needed.
    static_cast<QScrollArea*>(m_stack->currentWidget())
        ->setVerticalScrollBarPolicy(
            m_paneHeight > free ? Qt::ScrollBarAsNeeded : Qt::ScrollBarAlwaysOff);
    if (m_window.isVisible())
        DynamicWindowSizeManager::resize(m_window, { PreferencesPane::width, height }, true);
    else
        m_window.setFixedSize(PreferencesPane::width, height + m_toolBar->sizeHint().height());
}
