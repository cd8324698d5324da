/*
 * Shows forms, system-style panels and the progress overlay with sample content and saves a
 * picture of each state. A form is built from a JSON list of fields, whose ids are then used to
 * set it loading, fill it and disable parts of it. Forms and panels open without blocking, so the
 * same thread can picture and close them. The overlay stays open while its mode changes between
 * pictures.
 */
#include "Tests/Gallery/FormPictures.h"

#include "Common/Views/ProgressHUD.h"
#include "Core/UI/FormDialogController.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Values/Json.h"
#include "Platform/Desktop/Dialogs/ColorPanel.h"
#include "Platform/Desktop/Dialogs/FilePanel.h"
#include "Tests/Gallery/WindowPictures.h"

#include <QApplication>
#include <QColorDialog>
#include <QFileDialog>
#include <QLabel>

namespace {

// The ids are the link to the code that fills the form, which uses the same ones for both
// languages. A changed id has to be changed in both lists and in the calls below.
const char* chineseFields = R"([
    {"type": "label", "label": "重命名文件", "text": "所选的 12 个文件会按下面的规则重新命名。原来的名称可以在历史记录里找到。"},
    {"type": "text", "id": "name", "label": "名称"},
    {"type": "secure", "id": "token", "label": "令牌"},
    {"type": "number", "id": "first", "label": "起始编号", "default": 1},
    {"type": "select", "id": "style", "label": "编号样式", "options": ["001、002、003", "一、二、三"]},
    {"type": "checkbox", "id": "keep", "label": "保留原来的扩展名"},
    {"type": "separator"},
    {"type": "textarea", "id": "note", "label": "备注", "placeholder": "给以后的自己留句话"},
    {"type": "password", "id": "password", "label": "密码"},
    {"type": "slider", "id": "quality", "label": "质量", "default": 60},
    {"type": "stepper", "id": "copies", "label": "份数", "min": 1, "max": 9},
    {"type": "file", "id": "template", "label": "模板"},
    {"type": "folder", "id": "target", "label": "目标文件夹"},
    {"type": "color", "id": "color", "label": "标签颜色", "default": "#2F6FDE"},
    {"type": "date", "id": "date", "label": "日期", "default": "2024-05-01"},
    {"type": "dropzone", "id": "more", "label": "其他文件", "multiple": true}
])";

// Has the same types, ids and defaults in the same order as the Chinese list; only the visible
// texts differ.
const char* englishFields = R"([
    {"type": "label", "label": "Rename files", "text": "The 12 selected files get new names by the rules below. You find their old names in the history."},
    {"type": "text", "id": "name", "label": "Name"},
    {"type": "secure", "id": "token", "label": "Token"},
    {"type": "number", "id": "first", "label": "First number", "default": 1},
    {"type": "select", "id": "style", "label": "Style", "options": ["001, 002, 003", "one, two, three"]},
    {"type": "checkbox", "id": "keep", "label": "Keep the extension of each file"},
    {"type": "separator"},
    {"type": "textarea", "id": "note", "label": "Note", "placeholder": "A word to your future self"},
    {"type": "password", "id": "password", "label": "Password"},
    {"type": "slider", "id": "quality", "label": "Quality", "default": 60},
    {"type": "stepper", "id": "copies", "label": "Copies", "min": 1, "max": 9},
    {"type": "file", "id": "template", "label": "Template"},
    {"type": "folder", "id": "target", "label": "Target folder"},
    {"type": "color", "id": "color", "label": "Colour of the tag", "default": "#2F6FDE"},
    {"type": "date", "id": "date", "label": "Date", "default": "2024-05-01"},
    {"type": "dropzone", "id": "more", "label": "More files", "multiple": true}
])";

}

void saveFormPictures(const QString& prefix)
{
    const auto isChinese = Bundle::preferredLanguage() == QLatin1String("zh");
    const auto fields
        = Json::parse(QByteArray(isChinese ? chineseFields : englishFields)).list().value();
    const auto title = isChinese ? "重命名" : "Rename";

    // At once what a user would scroll through.
    const auto whole = std::make_shared<FormDialogController>(title, fields, 500, 2000);
    whole->showNonBlocking();
    savePicture(whole->panel(), prefix + "form.png");

    // Switched on for one picture and off again after it, so the filled form below isn't shown as
    // loading.
    for (const auto* field : { "name", "token", "first", "style" })
        whole->setFieldLoading(field, true);
    savePicture(whole->panel(), prefix + "form-loading.png");
    for (const auto* field : { "name", "token", "first", "style" })
        whole->setFieldLoading(field, false);

    whole->setFieldValue("name", isChinese ? "旅行照片" : "Photos of the trip");
    whole->setFieldValue("token", "secret");
    // A fraction, where the default is the whole number 1.
    whole->setFieldValue("first", 12.5);
    // Replaces the three options by a single one, eight times a long phrase, to show how the field
    // deals with its width.
    whole->setFieldOptions("style",
        { isChinese ? QString("一个很长的选项，").repeated(8)
                    : QString("A very long option, ").repeated(8) });
    whole->setFieldValue("keep", true);
    whole->setFieldValue("note", isChinese ? "第一行\n第二行" : "First line\nSecond line");
    whole->setFieldValue("password", "secret");
    whole->setFieldValue("template", "/home/user/Documents/Templates/a template.odt");
    // Not switched back, as this form is closed after the picture.
    whole->setFieldEnabled("target", false);
    savePicture(whole->panel(), prefix + "form-filled.png");
    whole->close();

    // A form of its own, so it starts from the defaults and not from the values filled in above.
    // At 420 high instead of 2000 it shows what a user sees without scrolling.
    const auto small = std::make_shared<FormDialogController>(title, fields, 360, 420);
    small->showNonBlocking();
    savePicture(small->panel(), prefix + "form-small.png");
    small->close();
}

void savePanelPictures(const QString& prefix)
{
    // The ampersand and the tag in the message show how the panel treats markup. The result
    // doesn't matter, so the callback is empty; the window is looked up below.
    FilePanel {
        .kind = FilePanel::Kind::SaveFile,
        .message = "Message & <b>more</b>",
        .directory = Bundle::main().path(),
        .allowedTypes = { "jpg" },
        .nameFieldValue = "photo",
    }
        .choose(nullptr, [](const QStringList&) {});
    ColorPanel { .color = "#2f6fde" }.pick(nullptr, [](const QColor&) {});
    // Goes by the Qt class of each window. Others are passed over and stay open, and a null entry
    // fails both casts.
    for (const auto& window : presentWindows()) {
        if (auto* panel = qobject_cast<QFileDialog*>(window.data()))
            savePicture(*panel, prefix + "file-panel.png");
        else if (auto* panel = qobject_cast<QColorDialog*>(window.data()))
            savePicture(*panel, prefix + "color-panel.png");
        else
            continue;
        window->close();
    }
}

void saveOverlayPictures(const QString& prefix)
{
    QWidget host;
    host.resize(420, 260);
    // The label lives on the stack and is also a child of the host. It has to be declared after
    // it: it's then destroyed first and leaves its parent, which would otherwise try to delete it.
    QLabel text(QString("The quick brown fox jumps over the lazy dog. ").repeated(12), &host);
    text.setWordWrap(true);
    text.setGeometry(host.rect().adjusted(12, 12, -12, -12));
    host.show();
    auto* overlay = ProgressHUD::showHUD(&host, false);
    overlay->setLabelText("正在安装 Installing…");
    // The later names take their number from the value of the mode, so this picture is kept only
    // if none of the modes in the loop is 0.
    savePicture(host, prefix + "overlay-0.png");
    overlay->dimBackground = true;
    overlay->setDetailsLabelText("62%");
    for (const auto mode :
        { ProgressHUDMode::Determinate, ProgressHUDMode::DeterminateHorizontalBar,
            ProgressHUDMode::AnnularDeterminate, ProgressHUDMode::Text }) {
        overlay->setMode(mode);
        // Matches the "62%" of the details text, and is set again after each change of mode.
        overlay->setProgress(0.62);
        savePicture(host, prefix + "overlay-" + QString::number(int(mode)) + ".png");
    }
}
