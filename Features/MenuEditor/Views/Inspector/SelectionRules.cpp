/*
 * Edits the rules that tie an item to the selected files or folders: how names are matched, the
 * patterns for it, and the least and greatest number selected. The same code serves both kinds,
 * with a table of member pointers naming the fields and view model methods to use. Edits go to the
 * view model, and the followed fields then lead to showPatterns() and updateControls(), which
 * bring the list and the state of the controls in line with the form data. A new pattern passes
 * from askForPattern() to addPattern(), which goes back to the question when an expression isn't
 * valid.
 */
#include "Features/MenuEditor/Views/Inspector/SelectionRules.h"

#include "Common/Views/HelpButton.h"
#include "Common/Views/Label.h"
#include "Core/UI/FormControls.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Values/RegularExpression.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Look/SymbolIcon.h"
#include "Platform/Desktop/Windows/KeptKeys.h"

#include <algorithm>
#include <QCheckBox>
#include <QHBoxLayout>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QRegularExpression>
#include <QShortcut>

namespace {

constexpr int headingGap = 20;
constexpr int greatestStep = 999;

// Blanks around the pattern play no part in the test.
bool isValidPattern(const QString& pattern)
{
    return RegularExpression::compile(pattern.trimmed()).has_value();
}

class PatternList : public QListWidget {
public:
    PatternList()
    {
        setFont(Appearance::font(12));
        setFixedHeight(80);
        // Long patterns lose their middle, as the list can't be scrolled sideways. showPatterns()
        // puts the text of a pattern into its tooltip, unless a fault has to be told there.
        setTextElideMode(Qt::ElideMiddle);
        setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        // Then its frame is that of a field.
        viewport()->setAutoFillBackground(false);
        setViewportMargins(3, 3, 3, 3);
    }

protected:
    void focusInEvent(QFocusEvent* event) override
    {
        // The base class comes first, because it is what makes a row current when there was none.
        // In an empty list the row stays -1 and nothing is selected.
        QListWidget::focusInEvent(event);
        // Qt has chosen the first row, but doesn't show which one would be removed.
        setCurrentRow(currentRow());
    }
};

}

/// Where an item keeps its rules for one kind, and what the form says about them.
struct SelectionRules::Fields {
    QString heading;
    bool MenuItem::*isShown;
    QString MenuItem::*matchType;
    std::optional<QString> MenuItem::*patterns;
    int MenuItem::*minimum;
    // 0 stands for no limit.
    int MenuItem::*maximum;

    // These are called as (*m_viewModel.*m_fields.add)(text). A shared_ptr has no ->* operator, so
    // it is dereferenced first, and the unary * binds tighter than .* does.
    QStringList (MenuInspectorViewModel::*patternList)() const;
    void (MenuInspectorViewModel::*add)(const QString& pattern);
    void (MenuInspectorViewModel::*remove)(int index);

    QString extensionHint;
    QString extensionExample;
    QString expressionDetail;
    QString expressionExample;
};

const SelectionRules::Fields& SelectionRules::fields(Kind kind)
{
    // Both tables are made at the first call and last until the program ends, so a reference to
    // them can be kept. Their texts are translated just that once.
    static const Fields files {
        .heading = localized("文件"),
        .isShown = &MenuItem::showOnFiles,
        .matchType = &MenuItem::fileMatchType,
        .patterns = &MenuItem::fileMatchPatterns,
        .minimum = &MenuItem::minFiles,
        .maximum = &MenuItem::maxFiles,
        .patternList = &MenuInspectorViewModel::filePatterns,
        .add = &MenuInspectorViewModel::addFilePattern,
        .remove = &MenuInspectorViewModel::removeFilePattern,
        .extensionHint = localized("输入文件扩展名，每行一个（例如：jpg, png, pdf）"),
        .extensionExample = "jpg",
        .expressionDetail = localized("对文件名匹配，命中其中一段即可，不必从头匹配到尾。"),
        .expressionExample = "^IMG_",
    };
    static const Fields folders {
        .heading = localized("目录"),
        .isShown = &MenuItem::showOnFolders,
        .matchType = &MenuItem::folderMatchType,
        .patterns = &MenuItem::folderMatchPatterns,
        .minimum = &MenuItem::minFolders,
        .maximum = &MenuItem::maxFolders,
        .patternList = &MenuInspectorViewModel::folderPatterns,
        .add = &MenuInspectorViewModel::addFolderPattern,
        .remove = &MenuInspectorViewModel::removeFolderPattern,
        .extensionHint = localized("输入目录扩展名，每行一个（例如：app, xcodeproj）"),
        .extensionExample = "xcodeproj",
        .expressionDetail = localized("对目录名匹配，命中其中一段即可，不必从头匹配到尾。"),
        .expressionExample = "\\.xcodeproj$",
    };
    return kind == Kind::Files ? files : folders;
}

SelectionRules::SelectionRules(
    Kind kind, std::shared_ptr<MenuInspectorViewModel> viewModel, InspectorPage& page)
    : QObject(&page)
    , m_kind(kind)
    , m_fields(fields(kind))
    , m_viewModel(std::move(viewModel))
    , m_page(page)
{
    page.addHeading(m_fields.heading, headingGap);
    auto* matchType = page.makeChoices(
        { { localized("不限制"), MatchType::none }, { localized("扩展名"), MatchType::extension },
            { localized("正则表达式"), MatchType::regex } },
        m_fields.matchType);
    addCaptioned(localized("名称匹配"), matchType,
        kind == Kind::Files ? localized("选中的其他文件不影响显示，也会一并处理。")
                            : localized("选中的其他目录不影响显示，也会一并处理。"));
    // Controls in this list depend only on whether the item is shown for this kind; those in
    // m_patternControls also need a match type that uses patterns.
    m_controls << matchType;
    addPatternRows();
    if (kind == Kind::Files)
        addExecutableRow();
    addCountRow(localized("最少选中："), m_fields.minimum);
    addCountRow(localized("最多选中："), m_fields.maximum);
    m_countWarning = new Label(localized("「最多」小于「最少」，任何选择都不符合。"), 11,
        QFont::Normal, SystemColor::Orange);
    m_countWarning->setWordWrap(true);
    // A gap would stay while the row is hidden.
    m_countWarning->setContentsMargins(0, InspectorPage::captionGap, 0, 0);
    page.add(m_countWarning, 0);
    // follow() calls back at once, and updateControls() uses m_removeButton, m_patternCaption and
    // m_countWarning. These calls must therefore stay below the code that makes them.
    for (const auto count : { m_fields.minimum, m_fields.maximum })
        page.follow(count, [this](int) { updateControls(); });

    page.follow(m_fields.isShown, [this](bool) { updateControls(); });
    // The patterns are the same under another type, but whether one is marked as faulty isn't, so
    // the list is built again. The controls come second, as they depend on the current row that
    // the rebuilding leaves.
    page.follow(m_fields.matchType, [this](const QString&) {
        showPatterns();
        updateControls();
    });
}

Label* SelectionRules::addCaptioned(const QString& caption, QWidget* control, const QString& help)
{
    auto* label = m_page.addCaptioned(caption, control, help);
    // The other kind has a control of the same caption.
    control->setAccessibleName(m_fields.heading + ' ' + caption);
    return label;
}

void SelectionRules::addPatternRows()
{
    m_patterns = new PatternList;
    m_patternCaption = addCaptioned(localized("模式"), m_patterns);

    auto* row = new QWidget;
    auto* layout = new QHBoxLayout(row);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(4);
    m_patternControls << m_patterns;
    const auto addButton = [&](const QString& symbol, const QString& name, auto press) {
        auto* button = new QPushButton(symbolIcon(symbol), {});
        button->setFixedWidth(30);
        button->setAccessibleName(name);
        button->setToolTip(name);
        button->setAccessibleDescription(m_fields.heading);
        connect(button, &QPushButton::clicked, this, press);
        layout->addWidget(button);
        return button;
    };
    m_patternControls << addButton("plus", localized("添加"), [this] { askForPattern(); });
    // It is kept out of m_patternControls because it also needs a current row, which
    // updateControls() checks separately.
    m_removeButton = addButton("minus", localized("移除"), [this] { removeSelectedPattern(); });
    connect(m_patterns, &QListWidget::currentRowChanged, this, [this] { updateControls(); });
    // As in the menu beside it.
    new QShortcut(Qt::Key_Delete, m_patterns, this, &SelectionRules::removeSelectedPattern,
        Qt::WidgetShortcut);
    // This fills the list at once, before m_countWarning exists. No row is current yet and
    // showPatterns() keeps it so, which means currentRowChanged isn't sent and updateControls()
    // doesn't run too early.
    m_page.follow(m_fields.patterns, [this](const auto&) { showPatterns(); });
    m_page.addNarrow(row, InspectorPage::captionGap);
}

void SelectionRules::addExecutableRow()
{
    auto* executableOnly
        = m_page.makeSwitch(localized("需有执行权限 (+x)"), &MenuItem::fileExecutableOnly);
    m_controls << executableOnly;
    auto* row = new QWidget;
    auto* layout = new QHBoxLayout(row);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(2);
    layout->addWidget(executableOnly);
    // The help button isn't among m_controls, so it can still be read while the switch is
    // disabled.
    layout->addWidget(new HelpButton(
        localized("只在有执行权限 (+x) 的文件上显示。按权限判定，不是按文件类型；dylib / "
                  "framework、未设 +x 的二进制不会匹配。")));
    m_page.addNarrow(row);
}

void SelectionRules::addCountRow(const QString& caption, int MenuItem::*field)
{
    // Any number can be typed; the arrows end earlier.
    auto* count = new NumberTextField;
    count->setFont(Appearance::font(12));
    count->setFixedWidth(64);
    count->setAccessibleName(m_fields.heading + ' ' + caption);
    auto* stepper = new Stepper({ 0, greatestStep }, 1, *count);
    m_controls << count << stepper;

    const bool isMaximum = field == m_fields.maximum;
    if (isMaximum)
        count->setPlaceholderText(localized("无上限"));
    // A maximum of 0 leaves the field empty, so that its placeholder shows; a minimum of 0 is
    // written as 0.
    const auto show = [count, isMaximum](int number) {
        count->setText(number == 0 && isMaximum ? QString() : QString::number(number));
    };
    m_page.follow(field, show);
    const auto store = [this, field, show](double number) {
        m_viewModel->updateAndSave(field, int(number));
        // Even when that is the stored number, something else may stand in the field.
        show(int(number));
    };
    stepper->onChange = store;
    connect(count, &QLineEdit::editingFinished, this, [count, store] {
        // editingFinished also comes when the field merely loses the focus. isModified() is true
        // only after the user has edited, and setText() resets it, so a field that was just
        // visited saves nothing.
        if (count->isModified())
            store(std::clamp(count->number().value_or(0), 0.0, 1e9));
    });

    auto* row = new QWidget;
    auto* layout = new QHBoxLayout(row);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    auto* label = new Label(caption, 12);
    if (field == m_fields.maximum)
        row->setToolTip(localized("0 表示不限制"));
    // Both captions are measured for each row, so the two labels get the same width in whatever
    // language and the fields line up.
    label->setFixedWidth(std::max(Label(localized("最少选中："), 12).sizeHint().width(),
        Label(localized("最多选中："), 12).sizeHint().width()));
    layout->addWidget(label);
    layout->addSpacing(8);
    layout->addWidget(count);
    layout->addSpacing(4);
    layout->addWidget(stepper);
    m_page.addNarrow(row);
}

QString SelectionRules::matchType() const
{
    return m_viewModel->formData.value().*m_fields.matchType;
}

bool SelectionRules::usesPatterns() const
{
    return matchType() == MatchType::extension || matchType() == MatchType::regex;
}

void SelectionRules::updateControls()
{
    const auto item = m_viewModel->formData.value();
    const auto isShown = item.*m_fields.isShown;
    for (auto* control : m_controls)
        control->setEnabled(isShown);
    // The patterns stay in the list when the match type doesn't use them; they just can't be
    // edited.
    const auto isUsable = isShown && usesPatterns();
    for (auto* control : m_patternControls)
        control->setEnabled(isUsable);
    setEnabledKeepingKeys(*m_removeButton, isUsable && m_patterns->currentRow() >= 0);
    m_patternCaption->setEnabled(isUsable);
    m_patternCaption->setToolTip(patternHint());
    const auto maximum = item.*m_fields.maximum;
    // A minimum of 3 with a maximum of 2 brings up the warning. A maximum of 0 doesn't, whatever
    // the minimum is, since it sets no limit.
    m_countWarning->setVisible(isShown && maximum > 0 && maximum < item.*m_fields.minimum);
}

QString SelectionRules::patternHint() const
{
    const auto isShown = m_viewModel->formData.value().*m_fields.isShown;
    // The hint for folders is there before they are switched on.
    if (matchType() == MatchType::extension && (isShown || m_kind == Kind::Folders))
        return m_fields.extensionHint;
    return isShown && matchType() == MatchType::regex ? localized("输入正则表达式模式，每行一个")
                                                      : localized("当前匹配类型不需要配置模式");
}

void SelectionRules::showPatterns()
{
    // clear() loses the current row, so it is remembered for the end of the method.
    const auto row = m_patterns->currentRow();
    m_patterns->clear();
    for (const auto& pattern : (*m_viewModel.*m_fields.patternList)()) {
        auto* item = new QListWidgetItem(pattern, m_patterns);
        item->setToolTip(PlainText::toolTip(pattern));
        // Extensions aren't read as expressions, so they are never marked.
        if (matchType() == MatchType::regex && !isValidPattern(pattern)) {
            item->setForeground(SystemColor(SystemColor::Red).color());
            const auto fault = localized("不是有效的正则表达式，不会匹配任何文件");
            item->setToolTip(fault);
            // A screen reader doesn't tell the color, so the fault is stored as a description too.
            item->setData(Qt::AccessibleDescriptionRole, fault);
        }
    }
    // The same row becomes current again, or the last one if the list has become shorter: after
    // the removal of row 2 out of three, row 1 is current. Without a row before, or in an empty
    // list, this gives -1.
    m_patterns->setCurrentRow(std::min(row, m_patterns->count() - 1));
}

void SelectionRules::removeSelectedPattern()
{
    // The Delete key gets here without the button, whose state would rule out a missing row, so
    // the row is checked again.
    if (m_patterns->currentRow() >= 0)
        (*m_viewModel.*m_fields.remove)(m_patterns->currentRow());
}

void SelectionRules::askForPattern(const QString& text)
{
    // The match type is read when the question is put and decides its wording; addPattern() reads
    // it again when the answer comes.
    const auto isExtension = matchType() == MatchType::extension;
    const auto example = isExtension ? m_fields.extensionExample : m_fields.expressionExample;
    // Kept apart from the field, which goes with the window.
    const auto entered = std::make_shared<QString>(text);
    // The field starts with the text it was given, so a refused expression stands there again to
    // be corrected.
    const auto makeField = [entered, example]() -> QWidget* {
        auto* field = new QLineEdit(*entered);
        field->setFixedWidth(200);
        field->setPlaceholderText(example);
        connect(field, &QLineEdit::textChanged, field,
            [entered](const QString& text) { *entered = text; });
        return field;
    };
    const Alert question {
        .message = isExtension ? localized("添加扩展名") : localized("添加正则表达式"),
        .detail = isExtension ? localized("多个扩展名用逗号隔开。带不带点、大小写都可以。")
                              : m_fields.expressionDetail,
        .buttons = { localized("添加"), localized("取消") },
        .accessory = makeField,
    };
    question.ask(&m_page, [this, entered](int button) {
        // 0 is the first of the buttons, the one that adds. With another answer the text is
        // dropped.
        if (button == 0)
            addPattern(PlainText::onOneLine(*entered));
    });
}

void SelectionRules::addPattern(const QString& text)
{
    // Blank input ends here without a message, and the question isn't put again.
    if (text.trimmed().isEmpty())
        return;
    if (matchType() == MatchType::extension) {
        // Chinese keyboards have commas of their own.
        static const QRegularExpression separators(
            QStringLiteral("[,;\\x{ff0c}\\x{ff1b}\\x{3001}\\s]+"));
        // "jpg, png；pdf" leads to three calls, with jpg, png and pdf. Skipping empty parts keeps a
        // comma at the end from adding an empty pattern.
        for (const auto& extension : text.split(separators, Qt::SkipEmptyParts))
            (*m_viewModel.*m_fields.add)(extension);
        m_patterns->scrollToBottom();
        return;
    }
    // An expression is added whole, since a comma can be part of it, as in a{1,3}.
    if (isValidPattern(text)) {
        (*m_viewModel.*m_fields.add)(text);
        m_patterns->scrollToBottom();
        return;
    }
    const Alert message {
        .message = localized("「%@」不是有效的正则表达式", text),
        .detail = localized("这条规则不会匹配任何文件名。"),
        .style = Alert::Style::Warning,
    };
    // Whichever button closes the warning, the question returns with the same text. The user gets
    // out by cancelling there, or by entering a valid expression or nothing.
    message.ask(&m_page, [this, text](int) { askForPattern(text); });
}
