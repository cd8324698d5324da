/*
 * Adds the rows for items that make files from a template and for items that open files with an
 * application, as well as one switch that depends on the type of action. The template box is
 * filled from the view model's list, and choosing, importing and deleting go back to the view
 * model. For applications, the title, the target and the way the target is read depend on each
 * other: openWith() derives them from a desktop file and hands them to the view model, and the
 * rows then follow the form data.
 */
#include "Common/Views/FlowStackView.h"
#include "Core/Actions/DisplayTitle.h"
#include "Core/Data/IconLoader.h"
#include "Core/Data/OpenWithAppLocator.h"
#include "Core/UI/FormControls.h"
#include "Features/MenuEditor/Views/Inspector/MenuInspector.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Session/DesktopEntries.h"
#include "Platform/Desktop/Dialogs/ApplicationPanel.h"
#include "Platform/Desktop/Windows/KeptKeys.h"
#include "Platform/Desktop/Windows/StrayClicks.h"

#include <QCheckBox>
#include <QFileInfo>
#include <QGuiApplication>
#include <QLineEdit>
#include <QPushButton>
#include <QStandardItemModel>
#include <QWindow>

namespace {

/// What a target looks like when it is read in this way.
QString exampleFor(const std::optional<QString>& openType)
{
    if (openType == OpenType::bundleId)
        return QStringLiteral("code");
    if (openType == OpenType::appPath)
        return QStringLiteral("/usr/share/applications/code.desktop");
    if (openType == OpenType::service)
        return QStringLiteral("New Terminal at Folder");
    // An unset type ends up here too: it counts as an application name, as in shownTarget() and
    // openWith().
    return QStringLiteral("Visual Studio Code");
}

std::optional<DesktopEntry> applicationOf(const MenuItem& item)
{
    const auto file
        = OpenWithAppLocator::applicationURL(item.openType, item.actionTarget.value_or(QString()));
    // The result is empty both when no desktop file is found for the target and when the one found
    // can't be read.
    return file ? DesktopEntries::read(*file) : std::nullopt;
}

/// An application's name in the user's language. It is stored without a translation, since menus
/// travel between computers.
QString shownTarget(const MenuItem& item)
{
    const auto target = item.actionTarget.value_or(QString());
    // Identifiers, paths and services are shown as they are stored; only a name has a translation.
    if (item.openType.value_or(OpenType::appName) != OpenType::appName)
        return target;
    const auto application = applicationOf(item);
    // The entry found has to bear exactly the stored name. A stored "Files" whose entry has the
    // localized name "Dateien" is shown as "Dateien"; if the entry is called otherwise, "Files"
    // stays.
    return application && application->name == target ? application->localizedName : target;
}

/// Is the item still called after the application that it opens, or as a new one?
bool isCalledAfterApplication(const MenuItem& item)
{
    const auto title = displayTitle(item);
    const auto application = applicationOf(item);
    // The last test is for targets stored as an identifier or a path. For those shownTarget()
    // returns the raw text, which a title taken from the application's name wouldn't equal.
    return item.title == localized("打开方式...") || title == shownTarget(item)
        || (application && title == application->localizedName);
}

}

void MenuInspector::addTemplateRows(InspectorPage& page)
{
    page.addHeading(localized("文件模板配置"), InspectorPage::rowGap);
    auto* templates = makeTemplateBox();
    // The box follows the list of templates and not this field, so the field is recorded by hand.
    // This has to come before the row is added, or a difference would lead to the wrong row.
    page.holds(&MenuItem::actionTarget);
    page.addCaptioned(localized("文件模板"), templates);
    page.addCaptioned(localized("目标扩展名"),
        page.makeField(localized("例如：.md"), &MenuItem::fileExtension),
        localized("只决定新文件的名称。内容仍是模板的格式，不会转换。"));

    const auto button = [this](const QString& title, auto press) {
        auto* button = makeButton(title, Bezel::Rounded, 11);
        connect(button, &QPushButton::clicked, this, press);
        return button;
    };
    auto* show
        = button(localized("在 Finder 中显示"), [this] { m_viewModel->showTemplatesFolder(); });
    StrayClicks::pressOnce(*show);
    show->setToolTip(localized("打开您自己的模板所在的文件夹。内置模板不在其中。"));
    // The index can be passed on as it is, because the box lists the templates in the order of
    // availableTemplates.
    auto* remove = button(localized("删除模板"),
        [this, templates] { m_viewModel->deleteTemplate(templates->currentIndex(), this); });
    page.add(new FlowStackView({
        button(localized("导入模板..."), [this] { m_viewModel->importTemplate(this); }),
        show,
        remove,
    }));
    const auto offerRemoval = [this, templates, remove] {
        // One that is missing comes after the others.
        setEnabledKeepingKeys(
            *remove, templates->currentIndex() < m_viewModel->availableTemplates.value().size());
    };
    connect(templates, &QComboBox::currentIndexChanged, this, offerRemoval);
    // The box was filled before the signal was connected, so the first state has to be set here.
    offerRemoval();
}

ChoiceBox* MenuInspector::makeTemplateBox()
{
    auto* box = new ChoiceBox;
    m_viewModel->availableTemplates
        .bind([this, box](const QStringList& templates) {
            box->clear();
            for (const auto& path : templates)
                box->addItem(QFileInfo(path).fileName());
            // The selection is worked out from the stored target and not from the former index, as
            // a template may have moved within the list.
            const auto target = m_viewModel->formData.value().actionTarget.value_or(QString());
            // Without a name the item makes files from the first one.
            auto index = target.isEmpty() ? 0 : box->findText(target, Qt::MatchExactly);
            if (index < 0) {
                // To be read, not to be chosen.
                index = box->count();
                box->addItem(localized("找不到：%@", target));
                // The cast relies on the box having the QStandardItemModel that a QComboBox makes
                // for itself. With another model it would be undefined behavior.
                static_cast<QStandardItemModel*>(box->model())->item(index)->setEnabled(false);
            }
            box->setCurrentIndex(index);
        })
        .disposedBy(disposeBag);
    // The focus also changes when the user comes back from another application, where the folder
    // of templates may have been changed.
    connect(qApp, &QGuiApplication::focusWindowChanged, box,
        [this] { m_viewModel->lookForNewTemplates(); });
    connect(box, &QComboBox::activated, this, [this](int index) {
        // value() returns an empty string for an index past the end of the list, such as that of a
        // missing template, and then the item is left alone.
        if (const auto path = m_viewModel->availableTemplates.value().value(index); !path.isEmpty())
            m_viewModel->useTemplate(path);
    });
    return box;
}

void MenuInspector::addOpenWithRows(InspectorPage& page)
{
    page.addHeading(localized("打开方式配置"), InspectorPage::rowGap);
    page.addCaptioned(localized("打开方式"),
        page.makeChoices({ { localized("应用名称"), OpenType::appName },
                             { localized("应用标识"), OpenType::bundleId },
                             { localized("应用路径"), OpenType::appPath },
                             { localized("系统服务"), OpenType::service } },
            &MenuItem::openType));
    auto* target = page.makeField({}, &MenuItem::actionTarget);
    page.addCaptioned(localized("目标"), target);
    // makeField() already shows the stored text. This is bound after it, so the translated name
    // replaces that text. The form data is read anew because the function serves two fields and
    // gets the value of only one.
    const auto showTarget = [this, target](const auto&) {
        // The name is kept as it is typed.
        if (!target->hasFocus())
            target->setText(shownTarget(m_viewModel->formData.value()));
    };
    page.follow(&MenuItem::actionTarget, showTarget);
    // The same target can look different under another type: only as a name is it translated.
    page.follow(&MenuItem::openType, showTarget);
    auto* choose = makeButton(localized("选择应用..."), Bezel::Rounded, 11);
    connect(choose, &QPushButton::clicked, this, &MenuInspector::chooseApplication);
    page.addNarrow(choose, 8);
    // The first value is shown at once, so the button must already be in the page:
    // setVisible(true) on a widget without a parent would open it as a window of its own.
    page.follow(&MenuItem::openType, [target, choose](const std::optional<QString>& openType) {
        target->setPlaceholderText(exampleFor(openType));
        choose->setVisible(openType != OpenType::service);
    });
}

void MenuInspector::chooseApplication()
{
    ApplicationPanel { .title = localized("选择应用") }.choose(
        this, [this](const std::optional<QString>& desktopFile) {
            if (desktopFile)
                openWith(*desktopFile);
        });
}

void MenuInspector::openWith(const QString& desktopFile)
{
    const auto application = DesktopEntries::read(desktopFile);
    if (!application)
        return;
    // This copy holds the item as it was before the choice. The title has to be tested against the
    // old target, so that test comes before applyOpenWithApp().
    const auto item = m_viewModel->formData.value();
    // As long as nobody has named it.
    if (isCalledAfterApplication(item) && !InspectorViewModel::isTitleTyped(item))
        m_viewModel->update(&MenuItem::title, application->localizedName);
    const auto openType = item.openType.value_or(OpenType::appName);
    // The new target is written in the way the old one was read: as a path, as a name, or else as
    // the short identifier.
    const auto target = openType == OpenType::appPath ? application->path
        : openType == OpenType::appName               ? application->name
                                                      : application->shortId();
    // Another one may have the same name.
    const bool isFound = OpenWithAppLocator::applicationURL(openType, target) == application->path;
    std::optional<QString> iconPath;
    // An icon that can't be imported doesn't stop the choice. The failure is logged, iconPath
    // stays empty and the application is still taken over.
    try {
        iconPath = IconLoader::importAppIcon(desktopFile);
    } catch (const std::exception& error) {
        Log::warning("[MenuInspector] Failed to adopt app icon for ",
            QFileInfo(desktopFile).fileName(), ": ", error);
    }
    if (isFound)
        m_viewModel->applyOpenWithApp(std::nullopt, target, iconPath);
    else
        m_viewModel->applyOpenWithApp(OpenType::appPath, application->path, iconPath);
    if (iconPath)
        showImportedPicture(*iconPath);
}

void MenuInspector::addActionSwitch(InspectorPage& page)
{
    constexpr int gap = 8;
    const auto actionType = m_viewModel->actionType();
    // An action type without a branch here adds no row.
    if (actionType == ActionType::newFile) {
        page.addNarrow(page.makeSwitch(localized("创建后打开"), &MenuItem::openAfterCreate), gap);
    } else if (actionType == ActionType::copyTo || actionType == ActionType::moveTo) {
        page.addNarrow(
            page.makeSwitch(localized("在 Finder 中显示"), &MenuItem::revealAfterAction), gap);
    } else if (actionType == ActionType::openWith) {
        auto* each = page.makeSwitch(localized("每个文件单独打开"), &MenuItem::openEachSeparately);
        each->setToolTip(localized("有些应用仍会把它们放在同一个窗口中，例如许多文本编辑器。"));
        page.addNarrow(each, gap);
        // The type is changed on another tab while this one exists, so deciding once whether to
        // show the switch wouldn't do.
        page.follow(&MenuItem::openType, [each](const std::optional<QString>& openType) {
            each->setVisible(openType != OpenType::service);
        });
    }
}
