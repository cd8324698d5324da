/*
 * Builds the inspector's icon row and carries out the three ways to choose an icon: a symbol, a
 * file or a built-in one. Each ends in the same two fields of the form, the type and the path,
 * which the preview follows. A file is imported in the background, so its result may arrive when
 * the form is already closed and then goes straight to the menu's data.
 */
#include "Core/Data/IconLoader.h"
#include "Core/UI/ProgressPanel.h"
#include "Features/MenuEditor/Views/Inspector/BaseInspectorView.h"
#include "Features/MenuEditor/Views/Inspector/IconGridPicker.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Dialogs/FilePanel.h"
#include "Platform/Desktop/Look/IconView.h"
#include "Platform/Desktop/Look/PlainText.h"

#include <QCheckBox>
#include <QFileInfo>
#include <QHBoxLayout>
#include <QMenu>
#include <QPushButton>

using namespace std::chrono_literals;

namespace {

constexpr int previewSize = 24;

}

QWidget* BaseInspectorView::makeIconRow(InspectorPage& page)
{
    m_iconPreview = new IconView({}, previewSize);
    m_iconButton = makeButton(localized("选择图标..."), Bezel::Rounded, 11);
    connect(m_iconButton, &QPushButton::clicked, this, &BaseInspectorView::showIconMenu);
    // The picture depends on both fields, and they are written one after the other, so the preview
    // follows each.
    for (const auto field : { &MenuItem::iconType, &MenuItem::iconPath })
        page.follow(field, [this](const auto&) { updateIconPreview(); });

    auto* row = new QWidget;
    auto* layout = new QHBoxLayout(row);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(page.makeSwitch(localized("显示图标"), &MenuItem::showIcon));
    layout->addSpacing(16);
    layout->addWidget(m_iconPreview);
    layout->addSpacing(8);
    layout->addWidget(m_iconButton);
    layout->addStretch();
    return row;
}

void BaseInspectorView::updateIconPreview()
{
    const auto image = IconLoader::loadIcon(m_viewModel->formData.value(), previewSize);
    // Without an image an empty pixmap clears the one shown before.
    m_iconPreview->setIcon(image ? QPixmap::fromImage(*image) : QPixmap());
}

void BaseInspectorView::showImportedPicture(const QString& iconPath)
{
    updateIconPreview();
    m_viewModel->announcePicture(iconPath);
}

void BaseInspectorView::showIconMenu()
{
    auto* menu = new QMenu(m_iconButton);
    // popup() returns at once and each click makes a new menu, so the menu has to delete itself.
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->addAction(localized("系统符号..."), this, [this] { chooseIcon(IconType::sfSymbol); });
    menu->addAction(localized("本地文件..."), this, &BaseInspectorView::importIconFile);
    menu->addAction(localized("内置图标..."), this, [this] { chooseIcon(IconType::builtin); });
    menu->popup(m_iconButton->mapToGlobal(QPoint(0, m_iconButton->height() + 2)));
}

void BaseInspectorView::chooseIcon(const QString& iconType)
{
    auto* picker = iconType == IconType::sfSymbol ? IconGridPicker::symbolPicker(this)
                                                  : IconGridPicker::builtinIconPicker(this);
    picker->show([this, iconType](const std::optional<QString>& name) {
        // Nothing was picked, so the icon stays as it is.
        if (!name)
            return;
        // The type is only updated; the call for the path saves both, so that the new type isn't
        // saved with the old path.
        m_viewModel->update(&MenuItem::iconType, iconType);
        m_viewModel->updateAndSave(&MenuItem::iconPath, *name);
    });
}

void BaseInspectorView::importIconFile()
{
    FilePanel {
        .message = localized("选择图标文件"),
        .allowedTypes = { "png", "jpg", "jpeg", "heic", "svg", "icns", "pdf" }
    }.choose(this, [this](const QStringList& files) {
        if (!files.isEmpty())
            importIcon(files.first());
    });
}

void BaseInspectorView::importIcon(const QString& file)
{
    // Runs in the background and therefore captures the file name alone, by value, and nothing of
    // the view.
    const auto copy = [file]() -> std::optional<QString> {
        const ProgressPanel progress(
            PlainText::name(QFileInfo(file).fileName()), localized("正在导入图标…"), 1s);
        const auto path = Outcome<QString>::of([&] { return IconLoader::importIcon(file); });
        // Cancelling is asked about first: value() isn't reached then, so an import that failed
        // after it was cancelled brings up no alert.
        return progress.isCancelled() ? std::nullopt : std::optional(path.value());
    };
    // The view may be gone when the import ends, so it is held by a QPointer and the menu by a
    // weak reference. The id is read now, while the form surely shows the item the file was chosen
    // for.
    const auto finish = [window = window(), self = QPointer(this), menu = m_viewModel->dataSource(),
                            id = m_viewModel->formData.value().id](
                            const Outcome<std::optional<QString>>& imported) {
        if (!imported) {
            const auto reason = imported.errorText();
            return Alert::tell(window, localized("图标导入失败"), reason, Alert::Style::Warning);
        }
        const auto path = imported.value();
        if (!path)
            return;
        if (self && !self->m_viewModel->isClosed()) {
            self->m_viewModel->update(&MenuItem::iconType, IconType::user);
            self->m_viewModel->updateAndSave(&MenuItem::iconPath, *path);
            self->showImportedPicture(*path);
        } else if (const auto tree = menu.lock(); tree && id) {
            // With the form closed, the item is found by its id in the menu. If the menu is gone
            // or the item has no id, nothing is changed.
            tree->updateLeftItem(*id, [&](MenuItem& item) {
                item.iconType = IconType::user;
                item.iconPath = *path;
            });
        }
    };
    inBackground(window(), copy, finish);
}
