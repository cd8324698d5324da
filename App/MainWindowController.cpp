#include "App/MainWindowController.h"

#include "Common/Views/DynamicWindowSizeManager.h"
#include "Common/Views/TabToolBar.h"
#include "Core/UI/ApplicationShell.h"
#include "Features/MenuEditor/Controllers/MenuEditorSplitViewController.h"
#include "Features/PluginManager/Controllers/PluginManagerSplitViewController.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Platform/Desktop/Windows/WindowPlaces.h"
#include "Platform/Images/Pictures.h"
#include "Platform/Images/WindowsImages.h"

#include <QEvent>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>
#include <QWindow>

using namespace std::chrono_literals;

namespace {

constexpr QSize normalSize(1000, 600);
const auto frameKey = QStringLiteral("MainWindow");
const auto statesKey = QStringLiteral("MainWindowStates");
const auto screenKey = QStringLiteral("MainWindowScreen");

/// Back onto the screen with what lies beyond its right or lower edge.
void moveOnto(const QScreen& screen, QWidget& window)
{
    const auto outside = window.geometry().bottomRight() - screen.availableGeometry().bottomRight();
    const QPoint way(std::max(outside.x(), 0), std::max(outside.y(), 0));
    // Each call costs the height of the title bar while there is none yet.
    if (!way.isNull())
        window.setGeometry(window.geometry().translated(-way));
}

void centerOn(const QScreen& screen, QWidget& window)
{
    QRect geometry({}, window.size().boundedTo(WindowPlaces::roomOn(screen)));
    geometry.moveCenter(screen.availableGeometry().center());
    window.setGeometry(geometry);
}

/// Window managers let it fill the screen on which it lies.
void goToScreen(const QString& name, QWidget& window)
{
    for (const auto* screen : QGuiApplication::screens()) {
        if (screen->name() == name && !screen->geometry().contains(window.geometry().center()))
            return centerOn(*screen, window);
    }
}

}

MainWindowController::MainWindowController()
    : m_toolBar(new TabToolBar(32))
{
    m_window.setWindowTitle(QStringLiteral("Tevolta Pro"));
    m_window.setContextMenuPolicy(Qt::NoContextMenu);
    // Tab visits the controls in the order in which they come here, and inspectors come last.
    setupToolBar();
    m_window.setCentralWidget(makeContents());

    m_frameSaving.setSingleShot(true);
    m_frameSaving.setInterval(400);
    connect(&m_frameSaving, &QTimer::timeout, this, &MainWindowController::saveFrame);
}

MainWindowController::~MainWindowController()
{
    if (m_frameSaving.isActive())
        saveFrame();
    m_window.removeEventFilter(this);
}

QWidget* MainWindowController::makeContents()
{
    // On a screen that is too small for the panes, they can be scrolled.
    m_contents = new QScrollArea;
    m_contents->setFrameShape(QFrame::NoFrame);
    m_contents->setWidgetResizable(true);
    m_contents->setFocusPolicy(Qt::NoFocus);
    m_contents->setWidget(m_tabViewController.view());
    return m_contents;
}

void MainWindowController::setupToolBar()
{
    m_toolBar->addTab(Pictures::icon(Images::TabNewFile()), localized("右键菜单"));
    m_toolBar->addTab(Pictures::icon(Images::TabOther()), localized("状态栏菜单"));
    m_toolBar->addTab(Pictures::icon(Images::TabPlugin()), localized("插件管理"));
    connect(m_toolBar, &TabToolBar::tabChosen, this,
        [this](int index) { switchTab(MainTabViewController::Tab(index)); });

    auto* preferences
        = m_toolBar->addFarEntry(Pictures::icon(Images::TabSetting()), localized("设置"));
    connect(preferences, &QAction::triggered, this, [] {
        if (auto* shell = ApplicationShell::current())
            shell->showPreferencesWindow();
    });
    m_window.addToolBar(m_toolBar);
}

void MainWindowController::showWindow()
{
    if (!m_hasFrame) {
        // The menu bar is in place by now and counts.
        restoreFrame();
        m_window.installEventFilter(this);
        m_window.winId();
        connect(m_window.windowHandle(), &QWindow::screenChanged, this,
            &MainWindowController::followScreen);
        followScreen();
        m_hasFrame = true;
    } else if (!m_window.isVisible() && (m_window.isMaximized() || m_window.isFullScreen())) {
        // Window managers forget the normal size of one that fills the screen when it is closed.
        restoreFrame();
    }
    m_window.show();
}

void MainWindowController::switchTab(MainTabViewController::Tab tab)
{
    m_tabViewController.selectTab(tab);
    m_toolBar->selectTab(tab);
    // The keys have left the old tab, and the view has followed them.
    m_contents->horizontalScrollBar()->setValue(0);
}

void MainWindowController::showPluginManager(const std::optional<QString>& pluginId)
{
    switchTab(MainTabViewController::PluginManager);
    auto* manager = qobject_cast<PluginManagerSplitViewController*>(
        &m_tabViewController.selectedController());
    if (manager && pluginId)
        manager->selectPlugin(*pluginId);
}

void MainWindowController::showContextMenuOnboarding()
{
    switchTab(MainTabViewController::ContextMenu);
    auto* editor
        = qobject_cast<MenuEditorSplitViewController*>(&m_tabViewController.selectedController());
    if (editor)
        editor->showOnboardingIfNeeded(false);
}

bool MainWindowController::eventFilter(QObject* watched, QEvent* event)
{
    switch (event->type()) {
    case QEvent::Close: m_tabViewController.commitPendingEdits(); break;
    case QEvent::Move:
    case QEvent::Resize:
        // MATE's window manager makes a hidden one smaller when it was maximised.
        if (m_window.isVisible())
            m_frameSaving.start();
        break;
    case QEvent::Hide:
        if (m_frameSaving.isActive()) {
            m_frameSaving.stop();
            saveFrame();
        }
        break;
    default: break;
    }
    return QObject::eventFilter(watched, event);
}

void MainWindowController::restoreFrame()
{
    limitToScreen();
    const auto settings = UserDefaults::standard();
    const auto frame = settings.value(frameKey);
    const auto bytes = frame ? frame->bytes() : std::nullopt;
    if (bytes && m_window.restoreGeometry(*bytes)) {
        // It may come from a larger screen.
        fitOntoScreen();
    } else {
        placeInMiddle();
    }
    const auto states = settings.value(statesKey).value_or(0).integer().value_or(0);
    if (states != 0)
        goToScreen(settings.value(screenKey).value_or("").text().value_or(QString()), m_window);
    m_window.setWindowState(Qt::WindowStates(int(states)));
}

void MainWindowController::placeInMiddle()
{
    DynamicWindowSizeManager::resize(m_window, normalSize, false);
    centerOn(*m_window.screen(), m_window);
}

void MainWindowController::saveFrame()
{
    auto settings = UserDefaults::standard();
    const auto states = m_window.windowState() & (Qt::WindowMaximized | Qt::WindowFullScreen);
    settings.setValue(statesKey, int(states));
    settings.setValue(screenKey, m_window.screen()->name());
    // Window managers enlarge it before they call it maximised, which the toolkit takes for its
    // normal size. So the frame from before stays.
    if (!states)
        settings.setValue(frameKey, m_window.saveGeometry());
}

void MainWindowController::limitToScreen()
{
    auto smallest = normalSize.boundedTo(WindowPlaces::roomOn(*m_window.screen()));
    // One that fills the screen would leave it if it had to grow. When the texts become smaller, it
    // learns its new size only later.
    if (m_window.isMaximized() || m_window.isFullScreen())
        smallest = smallest.boundedTo(m_window.size());
    m_window.setMinimumSize(smallest);
}

void MainWindowController::fitOntoScreen()
{
    const auto& screen = *m_window.screen();
    m_window.resize(m_window.size().boundedTo(WindowPlaces::roomOn(screen)));
    if (!m_window.isMaximized())
        moveOnto(screen, m_window);
}

void MainWindowController::followScreen()
{
    disconnect(m_screenWatch);
    // The user may be dragging the window there, so it keeps its size and place.
    limitToScreen();
    m_screenWatch = connect(m_window.screen(), &QScreen::availableGeometryChanged, this,
        &MainWindowController::followRoom);
}

void MainWindowController::followRoom()
{
    const auto size = m_window.size();
    limitToScreen();
    const auto fitting
        = size.boundedTo(m_window.screen()->availableSize()).expandedTo(m_window.minimumSize());
    // What still fits stays where the user has put it. In full screen it has no use for that room.
    if (size == fitting || m_window.isFullScreen())
        return;
    if (!m_window.isMaximized())
        return fitOntoScreen();
    // A maximised one is fitted by the window manager. Who maximises it anew raises it above the
    // window in use.
    constexpr auto enoughForWindowManagers = 1s;
    QTimer::singleShot(enoughForWindowManagers, this, &MainWindowController::maximizeAnew);
}

void MainWindowController::maximizeAnew()
{
    const auto states = m_window.windowState();
    const auto size = m_window.size();
    if (!(states & Qt::WindowMaximized)
        || size == size.boundedTo(m_window.screen()->availableSize()))
        return;
    m_window.setWindowState(states & ~Qt::WindowMaximized);
    m_window.setWindowState(states);
}
