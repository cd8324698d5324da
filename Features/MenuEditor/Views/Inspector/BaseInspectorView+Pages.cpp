/*
 * Builds the script page and the execution page of the inspector. The text fields start with what
 * the form holds, pass each edit on to it with update() and save when editing ends. The text areas
 * are filled before their signals are connected, so that filling them doesn't count as an edit.
 * Which choices appear on the execution page is settled once, when it is built.
 */
#include "Common/Views/PlaceholderTextView.h"
#include "Core/Data/ScriptEnvironment.h"
#include "Core/UI/FormControls.h"
#include "Features/MenuEditor/Views/Inspector/BaseInspectorView.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Look/Appearance.h"

#include <QCheckBox>
#include <QLineEdit>

namespace {

PlaceholderTextView* makeTextArea(int fontSize, int margin)
{
    auto* area = new PlaceholderTextView;
    area->setFont(Appearance::monospacedFont(fontSize));
    area->document()->setDocumentMargin(margin);
    // Four spaces wide, measured in the area's own font, which must be set before.
    area->setTabStopDistance(4 * area->fontMetrics().horizontalAdvance(' '));
    return area;
}

QList<InspectorPage::Choice> sounds()
{
    // The default has an empty value, so it stays distinct from choosing Glass by name, which
    // gives "Glass.aiff".
    QList<InspectorPage::Choice> sounds { { localized("默认 (Glass)"), {} } };
    for (const auto* name : { "Basso", "Blow", "Bottle", "Frog", "Funk", "Glass", "Hero", "Morse",
             "Ping", "Pop", "Purr", "Sosumi", "Submarine", "Tink" })
        sounds.append({ name, name + QStringLiteral(".aiff") });
    return sounds;
}

}

void BaseInspectorView::addScriptPage(const QString& contentsHelp)
{
    // The library's group has the same name, but holds several.
    const auto title = localized(QStringLiteral("inspector.脚本"), Fallback { "脚本" });
    auto& page = addTab(title);
    page.addHeading(title);
    page.addCaptioned(localized("解释器"), makeInterpreterField(page),
        localized(
            "指定脚本的解释器，支持命令名（如 bash、python3）或完整路径（如 "
            "/opt/homebrew/bin/python3）。留空或填 bash 时，以脚本首行的 #! 为准；没有这一行时，以 "
            "import 开头的脚本使用 python3，其他使用 bash。"));
    page.holds(&MenuItem::scriptEnvPath);
    page.addCaptioned(localized("环境变量"), makeEnvironmentArea(),
        localized("脚本执行时的环境变量，每行一个，格式为 "
                  "KEY=VALUE。例如：\nPATH=/opt/homebrew/bin:/usr/local/bin\nLANG=en_US.UTF-8"));
    page.holds(&MenuItem::scriptContent);
    page.addCaptioned(localized("脚本内容"), makeScriptArea(), contentsHelp);
    page.stretchLastRow();
}

QLineEdit* BaseInspectorView::makeInterpreterField(InspectorPage& page)
{
    auto* field = makeTextField(localized("由首行 #! 指定，否则为 bash"));
    page.follow(&MenuItem::scriptType, [field](const std::optional<QString>& type) {
        // What is typed comes back here through the form. Setting the same text again would throw
        // the cursor to the end and clear the field's undo history.
        if (field->text() != type.value_or(QString()))
            field->setText(type.value_or(QString()));
    });
    // Read once, when the field is made. An item that began without an interpreter returns to none
    // when the text is cleared, so typing "zsh" and deleting it leaves no difference. One that
    // began with "bash" gets an empty text instead.
    const bool hadNone = !m_viewModel->formData.value().scriptType;
    // textEdited() is sent for the user's edits only, so the setText() above doesn't come back as
    // an edit.
    connect(field, &QLineEdit::textEdited, this, [this, hadNone](const QString& text) {
        m_viewModel->update(
            &MenuItem::scriptType, hadNone && text.isEmpty() ? std::nullopt : std::optional(text));
    });
    connect(field, &QLineEdit::editingFinished, this, [this] { m_viewModel->saveFormData(); });
    return field;
}

QWidget* BaseInspectorView::makeEnvironmentArea()
{
    auto* area = makeTextArea(11, 4);
    area->setFixedHeight(60);
    // Tab leaves this field, whereas in the script it types a tab.
    area->setTabChangesFocus(true);
    area->setPlaceholderString(
        localized("留空使用系统默认值，示例：\nPATH=/opt/homebrew/bin\nLANG=en_US.UTF-8"));
    area->setPlainText(ScriptEnvironment(m_viewModel->formData.value().scriptEnvPath).lines());

    connect(area, &QTextEdit::textChanged, this, [this, area] {
        // The form gets the stored form of the whole text, not the lines as typed; lines() turns
        // it back when the area is made.
        m_viewModel->update(
            &MenuItem::scriptEnvPath, ScriptEnvironment::stored(area->toPlainText()));
    });
    connect(
        area, &PlaceholderTextView::editingFinished, this, [this] { m_viewModel->saveFormData(); });
    return area;
}

QWidget* BaseInspectorView::makeScriptArea()
{
    auto* area = makeTextArea(12, 8);
    m_script = area;
    area->setMinimumHeight(120);
    area->setAccessibleDescription(
        localized("Tab 键输入制表符。按 Ctrl+Tab 前往下一项，按 Shift+Tab 返回上一项。"));
    area->setPlainText(m_viewModel->formData.value().scriptContent.value_or(QString()));
    const auto lines = [area] { return area->document()->blockCount(); };
    // The count starts from the text just loaded and is kept in the lambda, which is why that is
    // mutable.
    connect(area, &QTextEdit::textChanged, this, [this, area, lines, before = lines()]() mutable {
        // Each line is a step of undo, and what is deleted right after it was typed isn't lost.
        if (std::exchange(before, lines()) != lines())
            m_viewModel->saveTyping();
        const auto text = area->toPlainText();
        // An empty script is stored as none, whatever the item had before.
        m_viewModel->update(
            &MenuItem::scriptContent, text.isEmpty() ? std::nullopt : std::optional(text));
    });
    connect(
        area, &PlaceholderTextView::editingFinished, this, [this] { m_viewModel->saveFormData(); });
    return area;
}

InspectorPage& BaseInspectorView::addExecutionPage()
{
    const auto item = m_viewModel->formData.value();
    auto& page = addTab(localized("执行"));
    page.addHeading(localized("执行配置"));
    if (MenuItem::supportsExecPrivilege(item.actionType, item.actionTarget)) {
        page.addCaptioned(localized(QStringLiteral("inspector.权限"), Fallback { "权限" }),
            page.makeChoices({ { localized("普通用户"), ExecPrivilege::user },
                                 { localized("管理员"), ExecPrivilege::root },
                                 { localized("每次询问"), ExecPrivilege::ask } },
                &MenuItem::execPrivilege));
    }
    page.addHeading(localized("执行前"));
    page.addNarrow(page.makeSwitch(localized("需要确认"), &MenuItem::requireConfirm));

    page.addHeading(localized("执行后"));
    QList<InspectorPage::Choice> notices { { localized("无"), NotifyType::none },
        { localized("系统通知"), NotifyType::notification } };
    // Appended last, so that the notification keeps its place in the list.
    if (m_viewModel->isScript())
        notices.append({ localized("显示结果"), NotifyType::resultDialog });
    // The place of the system notification in `notices`, counted from 0. It has to change along
    // with the order of that list.
    constexpr int notification = 1;
    page.addCaptioned(
        localized("提示方式"), page.makeChoices(notices, &MenuItem::notifyType, notification));

    auto* sound = page.makeChoices(sounds(), &MenuItem::soundPath);
    // The list has no caption of its own, so a screen reader would have no name for it.
    sound->setAccessibleName(localized("播放声音"));
    // The chosen sound stays in the form while the switch is off; the list just can't be used.
    page.follow(&MenuItem::playSound, [sound](bool isOn) { sound->setEnabled(isOn); });
    page.addNarrow(page.makeSwitch(localized("播放声音"), &MenuItem::playSound));
    page.add(sound, InspectorPage::captionGap);
    return page;
}
