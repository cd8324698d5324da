#include "Features/Preferences/Controllers/PreferencesAboutViewController.h"

#include "Core/Data/WebsiteURL.h"
#include "Core/LuaAPI/LuaAPIRegistry.h"
#include "Features/About/Controllers/AcknowledgmentsWindowController.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Look/IconView.h"
#include "Platform/Desktop/Programs/Workspace.h"
#include "Platform/Desktop/Windows/StrayClicks.h"
#include "Platform/Images/Pictures.h"

#include <QPushButton>

namespace {

QString versionText()
{
    const auto& bundle = Bundle::main();
    return localized("版本 %@ (%@) · 引擎 %@",
        bundle.setting("CFBundleShortVersionString").value_or("1.0"),
        bundle.setting("CFBundleVersion").value_or("1"), LuaAPIRegistry::engineVersion());
}

}

PreferencesAboutViewController::PreferencesAboutViewController() = default;

PreferencesAboutViewController::~PreferencesAboutViewController() = default;

void PreferencesAboutViewController::setupUI()
{
    auto* version = new Label(versionText(), 12, QFont::Normal, SystemColor::SecondaryLabel);
    version->setTextInteractionFlags(Qt::TextSelectableByMouse);
    auto* website = makeButton(localized("访问官网"));
    StrayClicks::pressOnce(*website);
    website->setEnabled(WebsiteURL::isConfigured(WebsiteURL::home()));
    connect(website, &QPushButton::clicked, this,
        [] { Workspace::shared().openURL(WebsiteURL::home()); });
    auto* acknowledgments = makeButton(localized("致谢"));
    connect(acknowledgments, &QPushButton::clicked, this,
        &PreferencesAboutViewController::showAcknowledgments);

    addRow(20, 0, { nullptr, new IconView(Pictures::icon("AppIcon"), 64), nullptr });
    addRow(10, 0, { nullptr, new Label("Tevolta Pro", 16, QFont::Bold), nullptr });
    addRow(4, 0, { nullptr, version, nullptr });
    addRow(12, 12, { nullptr, website, acknowledgments, nullptr });
}

void PreferencesAboutViewController::showAcknowledgments()
{
    m_acknowledgments = std::make_unique<AcknowledgmentsWindowController>();
    m_acknowledgments->showWindow();
}
