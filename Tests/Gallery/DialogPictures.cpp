/*
 * Opens the dialogs and panels of the app service with sample content and saves a picture of each.
 * Questions are asked from the global queue while the calling thread handles events until a new
 * dialog turns up, which is then prepared, pictured and rejected. The colour sampler and the
 * progress panels need no answer and are shown directly from the calling thread. Texts are Chinese
 * or English, by the preferred language.
 */
#include "Tests/Gallery/DialogPictures.h"

#include "Core/UI/MainAppService.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Desktop/Dialogs/ColorSamplerWindow.h"
#include "Tests/Gallery/WindowPictures.h"

#include <QApplication>
#include <QDialog>
#include <QLineEdit>
#include <QListView>
#include <QPainter>

namespace {

// Returns the first visible dialog that isn't in the list, or null while there is none yet, so the
// caller can poll it.
QDialog* newDialog(const QWidgetList& earlier)
{
    for (auto* window : QApplication::topLevelWidgets()) {
        auto* dialog = qobject_cast<QDialog*>(window);
        if (dialog && dialog->isVisible() && !earlier.contains(dialog))
            return dialog;
    }
    return nullptr;
}

/// Lets another thread ask, takes the picture and dismisses the question.
void savePictureOf(const QString& path, std::function<void(MainAppService&)> ask,
    const std::function<void(const QDialog&)>& use = {})
{
    // Collected before the question is posted, as the new dialog is told apart only by its absence
    // here. Hidden windows are left out, so a dialog that exists already and is shown again counts
    // as new.
    QWidgetList earlier;
    for (auto* window : QApplication::topLevelWidgets()) {
        if (window->isVisible())
            earlier.append(window);
    }
    // The task can still be running when this function returns, so it owns the callable, and the
    // callers' lambdas capture by value.
    GlobalQueue::post([ask = std::move(ask)] { ask(MainAppService::shared()); });
    QDialog* dialog = nullptr;
    // Handling events here lets the dialog appear while the other thread asks. Each pass takes up
    // to about 20 ms, and the loop has no time limit.
    while (!(dialog = newDialog(earlier)))
        QApplication::processEvents(QEventLoop::AllEvents, 20);
    if (use)
        use(*dialog);
    savePicture(*dialog, path);
    dialog->done(QDialog::Rejected);
}

void saveChooserPictures(
    const QString& prefix, const QString& title, const Value::List& items, const QString& search)
{
    // The inner lambda that asks copies its values because it runs on another thread. The one that
    // prepares the chooser may use references, as it's called before save returns.
    const auto save
        = [&](const char* name, bool isMultiple, const QString& query, const QList<int>& selected) {
              savePictureOf(
                  prefix + name,
                  [=](MainAppService& service) {
                      service.showChooser(title, localized("搜索..."), items, isMultiple, 500);
                  },
                  [&](const QDialog& chooser) {
                      // The query goes in first, so the row numbers below refer to the list as it
                      // stands after that. Select adds to the selection without clearing it: { 0,
                      // 2 } marks the first and the third row.
                      chooser.findChild<QLineEdit*>()->setText(query);
                      const auto& list = *chooser.findChild<QListView*>();
                      for (const auto row : selected)
                          list.selectionModel()->select(
                              list.model()->index(row, 0), QItemSelectionModel::Select);
                  });
          };
    save("chooser.png", false, {}, { 0 });
    save("chooser-several.png", true, {}, { 0, 2 });
    save("chooser-searched.png", false, search, {});
    // None of the sample items contains this query, so the list has nothing to show.
    save("chooser-empty.png", false, "?!", {});
}

/// The magnifier over an edge between two colours.
void saveSamplerPicture(const QString& path, const QColor& ground, const QColor& other)
{
    const QSize size(400, 300);
    const auto scale = qApp->devicePixelRatio();
    // The image has device pixels, but the painter works in logical ones: at a ratio of 2 it is
    // 800 by 600 pixels and is still drawn on as 400 by 300.
    QImage picture(size * scale, QImage::Format_RGB32);
    picture.setDevicePixelRatio(scale);
    picture.fill(ground);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(other, 3));
    painter.drawEllipse(QRect(150, 100, 100, 100));
    painter.end();
    ColorSamplerWindow sampler(picture, [](const std::optional<QColor>&) {});
    sampler.resize(size);
    // The circle has its centre at (200, 150) and a radius of 50. This point is 35 away in both
    // directions, about 49.5 in all, so it lies on the 3 pixels wide line and both colours are
    // near.
    sampler.moveMagnifier({ 165, 115 });
    sampler.show();
    savePicture(sampler, path);
}

}

void saveDialogPictures(const QString& prefix)
{
    const auto isChinese = Bundle::preferredLanguage() == QLatin1String("zh");
    const auto text = [isChinese](const char* chinese, const char* english) {
        return QString(isChinese ? chinese : english);
    };

    savePictureOf(prefix + "alert-detail.png", [=](MainAppService& service) {
        service.showAlert(text("单词数：1,204", "Words: 1,204"), text("统计字数", "Count Words"),
            { text("拷贝", "Copy"), text("好", "OK") }, "info",
            "  816\tnotes.txt\n  388\ttravel & plans <draft>.md");
    });
    // The third choice is repeated to a great length to show how the dialog copes with it.
    const QStringList items { "PNG", "JPEG",
        text("很长的选项，", "a very long choice, ").repeated(8), "TIFF" };
    for (const bool isMultiple : { false, true }) {
        const auto* name = isMultiple ? "choose-several.png" : "choose-one.png";
        savePictureOf(prefix + name, [=](MainAppService& service) {
            service.showChooserDialog(text("选择格式", "Choose a format"),
                text("图片会转换成所选的格式。", "The pictures are converted to it."), items,
                isMultiple, 1);
        });
    }
    savePictureOf(prefix + "enter-text.png", [=](MainAppService& service) {
        service.showInputDialog(text("文件夹名称", "Name of the folder"), {}, "2024", false);
    });
    // One item has all parts, one only a title, and one is too long in both lines. The search
    // words below come from the title of the second; in English they differ from it in case.
    const Value::List chooserItems {
        Value::dictionary({ { "text", text("快捷键", "Shortcuts") }, { "icon", "sf:star" },
            { "subText", "/home/user/shortcuts.md" } }),
        Value::dictionary({ { "text", text("只有一行", "A single line") } }),
        Value::dictionary({ { "text", text("很长的标题，", "a very long title, ").repeated(12) },
            { "icon", "sf:folder" }, { "subText", QString("/home/user/").repeated(20) } }),
    };
    saveChooserPictures(prefix, text("速查卡", "Cards"), chooserItems, text("只有", "a single"));
    saveSamplerPicture(prefix + "sampler-light.png", Qt::white, "#d04a3a");
    saveSamplerPicture(prefix + "sampler-dark.png", "#1e1e1e", "#5aa0f0");
    auto& service = MainAppService::shared();
    // Both panels are open at once under the same title. The first argument is the key by which
    // later calls update or close them.
    service.showRemoteProgress(
        "moving", text("压缩", "Compress"), text("正在准备…", "Getting ready…"), true, false);
    service.showRemoteProgress("counting", text("压缩", "Compress"), {}, false, true);
    service.updateRemoteProgress("counting", 62, QString("/home/user/Pictures/").repeated(5));
    QApplication::processEvents();
    for (const auto& window : presentWindows()) {
        // The title fits both panels, so the height decides the name: one of 140 goes to
        // progress.png, one of 90 to progress-moving.png. Entries can be null and are skipped.
        if (window && window->isVisible() && window->windowTitle() == text("压缩", "Compress"))
            savePicture(*window,
                prefix + (window->height() > 110 ? "progress.png" : "progress-moving.png"));
    }
    service.closeRemoteProgress("moving");
    service.closeRemoteProgress("counting");
    QApplication::processEvents();
}
