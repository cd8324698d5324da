/*
 * Asks the user through alerts, lists, text fields and file panels, and returns the result to the
 * caller. Questions with a control go through isConfirmed(), which takes a function that builds
 * the control. Each such control writes its state into a shared value that the calling method also
 * holds, so the result can still be read after the control is gone. A cancelled question or file
 * panel comes back as nullopt.
 */
#include "Core/UI/MainAppService.h"

#include "Core/UI/CheckList.h"
#include "Core/UI/FormControls.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Dialogs/FilePanel.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Look/ReadableText.h"

#include <algorithm>
#include <QPlainTextEdit>
#include <QVBoxLayout>

namespace {

// The width of the input field, and the least width of the lists.
constexpr int accessoryWidth = 300;

// Names are compared with their case, and any other name, "Warning" included, gives the
// Information style.
Alert::Style alertStyle(const QString& name)
{
    if (name == "warning")
        return Alert::Style::Warning;
    return name == "critical" ? Alert::Style::Critical : Alert::Style::Information;
}

/// More than usual where the items need it: cut in their middle, several files would look the same.
int widthFor(const QStringList& items)
{
    constexpr int widest = 600;
    // Check boxes or an arrow, and the scroll bar.
    constexpr int besideText = 50;
    const QFontMetrics metrics(Appearance::font());
    int width = accessoryWidth;
    for (const auto& item : items) {
        // Only the first 600 characters are measured, so one huge item costs little. A text 400
        // wide gives 450, one 200 wide stays at 300, and one 560 wide ends at 600.
        width = std::max(width, metrics.horizontalAdvance(item.left(widest)) + besideText);
        if (width >= widest)
            return widest;
    }
    return width;
}

/// Lays out in no time. A single line of 200,000 letters would hold up all windows for seconds.
QString withShortLines(const QString& text)
{
    constexpr qsizetype longestLine = 20000;
    auto lines = text.split('\n');
    // By reference, so that each line is replaced in place.
    for (auto& line : lines)
        line = PlainText::shortened(line, longestLine);
    // A smaller total means that at least one line was cut. The log then gets the whole text,
    // since the window does not show it.
    const auto shown = lines.join('\n');
    if (shown.size() < text.size())
        Log::info("[MainAppService] Shown in part: ", text);
    return shown;
}

/// A text that can be scrolled and selected. The buttons keep the focus.
QWidget* makeDetailView(const QString& text)
{
    auto* view = new QPlainTextEdit(withShortLines(text));
    makeReadable(*view);
    view->setFont(Appearance::monospacedFont(11));
    view->setFixedSize(400, 200);
    // Then its frame is that of a field.
    view->viewport()->setAutoFillBackground(false);
    // Without margins the container is no larger than the view's fixed size.
    auto* container = new QWidget;
    auto* layout = new QVBoxLayout(container);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(view);
    return container;
}

/// Asks with an accessory. What the user enters is kept apart from it, since the window goes before
/// the answer is read.
bool isConfirmed(const QString& title, const QString& message, std::function<QWidget*()> accessory)
{
    // The first button confirms. ask() answers the button's position, so only 0 counts as yes and
    // any other result as cancelled. The order of the two buttons must therefore stay.
    const Alert question { .message = title,
        .detail = message,
        .buttons = { localized("好"), localized("取消") },
        .accessory = std::move(accessory) };
    return question.ask() == 0;
}

// For the log only; the panels get an empty string for a missing text.
QString orNil(const std::optional<QString>& text) { return text.value_or(QStringLiteral("nil")); }

// An empty list means that nothing was chosen, which callers see as nullopt.
std::optional<QStringList> orNothing(const QStringList& paths)
{
    return paths.isEmpty() ? std::nullopt : std::optional(paths);
}

}

// Answers the number of the pressed button counted from 1, whereas ask() counts from 0: the second
// of three buttons gives 2. Without buttons there is a single one to confirm with.
int MainAppService::showAlert(const QString& title, const QString& message,
    const QStringList& buttons, const QString& style, const std::optional<QString>& detail)
{
    Alert alert { .message = title,
        .detail = message,
        .style = alertStyle(style),
        .buttons = buttons.isEmpty() ? QStringList { localized("确定") } : buttons };
    // The text is copied into the function, so it does not depend on the caller's string. A
    // missing and an empty detail both leave the alert without the view.
    if (detail && !detail->isEmpty())
        alert.accessory = [text = *detail] { return makeDetailView(text); };
    return alert.ask() + 1;
}

std::optional<QList<int>> MainAppService::showChooserDialog(const QString& title,
    const QString& message, const QStringList& items, bool multiSelect, qint64 defaultIndex)
{
    Log::info("[MainAppService] showChooserDialog: title=", title, ", items=", items.size(),
        ", multi=", multiSelect);
    // With 3 items, a default of 5 or -1 is outside the list. A single choice then starts at the
    // first item, a multiple one with nothing ticked.
    const auto isInList = defaultIndex >= 0 && defaultIndex < items.size();
    const auto preselected = isInList ? int(defaultIndex) : 0;
    // Filled in before the control exists, because the controls report changes only. Confirming an
    // untouched list must still return what was preselected.
    const auto chosen = std::make_shared<QList<int>>();
    if (isInList || !multiSelect)
        chosen->append(preselected);
    // Of two lines the field would show half of each.
    auto titles = items;
    std::ranges::transform(titles, titles.begin(), PlainText::onOneLine);
    // Copies the titles and the shared pointer, not the chosen list itself, so the control and
    // this method work on the same positions.
    const auto accessory = [=]() -> QWidget* {
        if (multiSelect) {
            auto* list = new CheckList(titles, *chosen);
            list->setFixedSize(widthFor(titles), list->heightFor(200));
            // Receives the complete selection each time, so it replaces the list instead of adding
            // to it.
            list->onChange = [chosen](const QList<int>& positions) { *chosen = positions; };
            return list;
        }
        auto* box = new ChoiceBox;
        box->addItems(titles);
        box->setFixedSize(widthFor(titles), 28);
        // Set before the signal is connected: the preselected row is already in chosen.
        box->setCurrentIndex(preselected);
        QObject::connect(box, &QComboBox::currentIndexChanged, box,
            [chosen](int position) { *chosen = { position }; });
        return box;
    };
    // Confirming a multiple choice with nothing ticked gives the same answer as cancelling.
    if (!isConfirmed(title, message, accessory) || chosen->isEmpty())
        return std::nullopt;
    return *chosen;
}

std::optional<QString> MainAppService::showInputDialog(
    const QString& title, const QString& message, const QString& defaultValue, bool secure)
{
    Log::info("[MainAppService] showInputDialog: title=", title, ", secure=", secure);
    // Starts as the default, since textChanged reports only later edits. A default confirmed
    // untouched comes back exactly as it was passed, without going through onOneLine().
    const auto entered = std::make_shared<QString>(defaultValue);
    const auto accessory = [=] {
        auto* field = new QLineEdit(defaultValue);
        field->setEchoMode(secure ? QLineEdit::Password : QLineEdit::Normal);
        field->setFixedSize(accessoryWidth, 28);
        field->selectAll();
        // The field is also the context object, so the connection ends with it. The shared text
        // lives on until the result is read.
        QObject::connect(
            field, &QLineEdit::textChanged, field, [entered, secure](const QString& text) {
                // A key may have several lines.
                *entered = secure ? text : PlainText::onOneLine(text);
            });
        return field;
    };
    return isConfirmed(title, message, accessory) ? std::optional(*entered) : std::nullopt;
}

std::optional<QStringList> MainAppService::showOpenPanel(const std::optional<QString>& title,
    const std::optional<QString>& message, const std::optional<QString>& directory,
    const QStringList& allowedTypes, bool allowsMultiple)
{
    Log::info("[MainAppService] showOpenPanel: title=", orNil(title),
        ", allowsMultiple=", allowsMultiple);
    // allowsMultiple only changes what the panel permits. The result is a list either way, with
    // one path for a single file.
    return orNothing(FilePanel { .kind = FilePanel::Kind::OpenFile,
        .title = title.value_or(QString()),
        .message = message.value_or(QString()),
        .directory = directory.value_or(QString()),
        .allowedTypes = allowedTypes,
        .allowsMultiple = allowsMultiple }
                         .choose());
}

std::optional<QString> MainAppService::showSavePanel(const std::optional<QString>& title,
    const std::optional<QString>& message, const std::optional<QString>& directory,
    const std::optional<QString>& nameFieldLabel, const std::optional<QString>& nameFieldValue,
    const QStringList& allowedTypes)
{
    Log::info("[MainAppService] showSavePanel: title=", orNil(title));
    const auto paths = FilePanel { .kind = FilePanel::Kind::SaveFile,
        .title = title.value_or(QString()),
        .message = message.value_or(QString()),
        .directory = directory.value_or(QString()),
        .allowedTypes = allowedTypes,
        .nameFieldLabel = nameFieldLabel.value_or(QString()),
        .nameFieldValue = nameFieldValue.value_or(QString()) }
                           .choose();
    // Saving has one target, so only the first path is passed on.
    return paths.isEmpty() ? std::nullopt : std::optional(paths.first());
}

std::optional<QStringList> MainAppService::showFolderPanel(const std::optional<QString>& title,
    const std::optional<QString>& message, const std::optional<QString>& directory,
    bool allowsMultiple)
{
    Log::info("[MainAppService] showFolderPanel: title=", orNil(title),
        ", allowsMultiple=", allowsMultiple);
    // Folders have no types to filter by, so allowedTypes keeps its default.
    return orNothing(FilePanel { .kind = FilePanel::Kind::ChooseFolder,
        .title = title.value_or(QString()),
        .message = message.value_or(QString()),
        .directory = directory.value_or(QString()),
        .allowsMultiple = allowsMultiple }
                         .choose());
}
