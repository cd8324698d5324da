#include "Features/MenuEditor/Views/Inspector/BaseInspectorView.h"

#include "Common/Views/BadgeView.h"
#include "Common/Views/EditCommand.h"
#include "Common/Views/SegmentedControl.h"
#include "Core/Actions/DisplayTitle.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Dialogs/FilePanel.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Look/ReadableText.h"

#include <QApplication>
#include <QCheckBox>
#include <QInputMethod>
#include <QLineEdit>
#include <QMouseEvent>
#include <QPushButton>
#include <QScrollArea>
#include <QShortcut>
#include <QStackedWidget>
#include <QStyleOptionFrame>
#include <QStylePainter>
#include <QTextEdit>
#include <QVBoxLayout>

namespace {

/// By its title, since the same page has another place for another item.
QString& rememberedTab()
{
    static QString title;
    return title;
}

/// One that the user hasn't chosen. It stays when the form of the same item is made anew, as after
/// a reset.
struct ShownTab {
    std::optional<qint64> itemId = {};
    QString title = {};
};

ShownTab& shownTab()
{
    static ShownTab tab;
    return tab;
}

/// A path to be read. One that is too long loses its middle, except while it can be copied. A click
/// on an empty one chooses a folder.
class PathField : public QLineEdit {
public:
    explicit PathField(std::function<void()> choose)
        : m_choose(std::move(choose))
    {
        setReadOnly(true);
        refuseInputMethods(*this);
        setFont(Appearance::font(12));
        setPlaceholderText(localized("选择文件夹..."));
    }

    void setPath(const QString& path)
    {
        setText(path);
        setToolTip(PlainText::toolTip(path));
    }

protected:
    /// Without the colour of a field in which one can write.
    void initStyleOption(QStyleOptionFrame* option) const override
    {
        QLineEdit::initStyleOption(option);
        option->palette.setBrush(QPalette::Base, option->palette.window());
    }

    void mouseReleaseEvent(QMouseEvent* event) override
    {
        QLineEdit::mouseReleaseEvent(event);
        if (text().isEmpty() && event->button() == Qt::LeftButton)
            m_choose();
    }

    void paintEvent(QPaintEvent* event) override
    {
        if (hasFocus() || text().isEmpty())
            return QLineEdit::paintEvent(event);
        QStylePainter painter(this);
        QStyleOptionFrame option;
        initStyleOption(&option);
        painter.drawPrimitive(QStyle::PE_PanelLineEdit, option);
        const auto place = style()->subElementRect(QStyle::SE_LineEditContents, &option, this);
        // The field keeps 2 more to itself.
        const auto line = place.adjusted(2, 0, -2, 0);
        painter.drawText(line, Qt::AlignVCenter,
            fontMetrics().elidedText(text(), Qt::ElideMiddle, line.width()));
    }

private:
    std::function<void()> m_choose;
};

}

BaseInspectorView::BaseInspectorView(std::shared_ptr<InspectorViewModel> viewModel, QWidget* parent)
    : BaseView(parent)
    , m_viewModel(std::move(viewModel))
    , m_tabs(new SegmentedControl)
    , m_pages(new QStackedWidget)
{
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 10, 0, 0);
    layout->setSpacing(10);
    auto* bar = new QVBoxLayout;
    bar->setContentsMargins(16, 0, 16, 0);
    bar->addWidget(m_tabs);
    layout->addLayout(bar);
    layout->addWidget(m_pages);
}

InspectorPage& BaseInspectorView::addTab(const QString& title)
{
    auto* page = new InspectorPage(m_viewModel);
    auto* area = new QScrollArea;
    area->setFrameShape(QFrame::NoFrame);
    area->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    area->setWidgetResizable(true);
    area->setFocusPolicy(Qt::NoFocus);
    area->setWidget(page);
    m_pages->addWidget(area);
    m_tabs->addTab(PlainText::buttonTitle(title));
    return *page;
}

void BaseInspectorView::finishTabs()
{
    // Each page that is shown changes the order of the children.
    for (auto* widget : findChildren<QWidget*>()) {
        if (widget->focusPolicy() & Qt::TabFocus)
            m_controls << widget;
        if (!qobject_cast<QLineEdit*>(widget) && !qobject_cast<QTextEdit*>(widget))
            continue;
        widget->setProperty(outerHistoryProperty, true);
        m_textFields << widget;
    }
    showRememberedTab();
}

void BaseInspectorView::showRememberedTab()
{
    if (shownTab().itemId != m_viewModel->formData.value().id)
        shownTab() = {};
    const auto title = shownTab().title.isEmpty() ? rememberedTab() : shownTab().title;
    for (int index = 0; index < m_tabs->count(); ++index) {
        if (m_tabs->tabText(index) == title)
            m_tabs->setCurrentIndex(index);
    }
    m_pages->setCurrentIndex(m_tabs->currentIndex());
    // Only now, since the tabs also report what the program selects.
    connect(m_tabs, &QTabBar::currentChanged, this, [this](int index) {
        rememberedTab() = m_tabs->tabText(index);
        shownTab() = {};
        // Else the keys would go on in the first field of the new page, which nobody has chosen.
        if (m_pages->isAncestorOf(window()->focusWidget()))
            m_tabs->setFocus();
        m_pages->setCurrentIndex(index);
    });
}

void BaseInspectorView::editTitle()
{
    showPageOf(*m_title);
    if (auto* list = window()->focusWidget(); list != m_title)
        m_wayBackFromTitle = list;
    m_viewModel->beginRenaming();
    m_title->setFocus();
    m_title->selectAll();
}

void BaseInspectorView::takeBackTitle()
{
    if (!m_viewModel->takeBackTitle())
        return;
    m_title->setText(displayTitle(m_viewModel->formData.value()));
    leaveTitle();
}

void BaseInspectorView::leaveTitle()
{
    if (auto* list = std::exchange(m_wayBackFromTitle, nullptr).data())
        list->setFocus();
}

void BaseInspectorView::showPageOf(const QWidget& field)
{
    int index = 0;
    while (index + 1 < m_pages->count() && !m_pages->widget(index)->isAncestorOf(&field))
        ++index;
    showPage(index);
}

void BaseInspectorView::showPage(int index)
{
    {
        const QSignalBlocker blocker(m_tabs);
        m_tabs->setCurrentIndex(index);
    }
    m_pages->setCurrentIndex(index);
    shownTab() = { m_viewModel->formData.value().id, m_tabs->tabText(index) };
}

QScrollArea& BaseInspectorView::shownPage() const
{
    return *qobject_cast<QScrollArea*>(m_pages->currentWidget());
}

void BaseInspectorView::addGeneralRows(InspectorPage& page)
{
    page.addHeading(localized("基本设置"));
    auto* title = makeTitleField();
    page.follow(&MenuItem::title, [this, title](const QString& stored) {
        // What is being typed stays as it is: it may itself have a translation.
        if (title->window()->focusWidget() == title || title->text() == stored)
            return;
        m_titleBeforeTyping = stored;
        title->setText(displayTitle(m_viewModel->formData.value()));
    });
    page.addCaptioned(localized("标题"), title);
    auto* type = new BadgeView;
    type->setText(m_viewModel->actionTypeDisplayName());
    page.addCaptioned(localized("类型"), type);
    page.addNarrow(makeEnabledSwitch(page));
    if (!m_viewModel->isSeparator())
        page.add(makeIconRow(page));
}

QLineEdit* BaseInspectorView::makeTitleField()
{
    auto* field = m_title = makeTextField(localized("菜单标题"));
    const auto opened = m_viewModel->formData.value();
    connect(field, &QLineEdit::textEdited, this, [this, opened](const QString& typed) {
        const auto text = PlainText::onOneLine(typed);
        if (text.trimmed().isEmpty())
            m_viewModel->update(&MenuItem::title, m_titleBeforeTyping);
        else if (text == displayTitle(opened))
            // What was typed before may be longer, but nobody has deleted it: no step of undo.
            m_viewModel->formData.change([&](MenuItem& item) { item.title = opened.title; });
        else if (text != displayTitle(m_viewModel->formData.value()))
            m_viewModel->typeTitle(text);
    });
    connect(field, &QLineEdit::editingFinished, this, [this, field] {
        // An input method may be at a word. It brings that now, or as soon as the user has left the
        // window, and then in place of the selection.
        if (field->text().trimmed().isEmpty())
            QGuiApplication::inputMethod()->reset();
        // Without a title the item would be a blank line in its menu.
        if (field->text().trimmed().isEmpty()) {
            field->setText(displayTitle(m_viewModel->formData.value()));
            if (field->window()->focusWidget() == field)
                field->selectAll();
        }
        m_titleBeforeTyping = m_viewModel->formData.value().title;
        m_viewModel->saveFormData();
        m_viewModel->endRenaming();
    });
    // That one is silent when nothing was typed. This one also comes while the form goes.
    connect(qApp, &QApplication::focusChanged, field,
        [field, form = m_viewModel](const QWidget* left, const QWidget* reached) {
            if (left == field && reached)
                form->endRenaming();
        });
    connect(field, &QLineEdit::returnPressed, this, &BaseInspectorView::leaveTitle,
        Qt::QueuedConnection);
    auto* escape = new QShortcut(Qt::Key_Escape, field);
    escape->setContext(Qt::WidgetShortcut);
    connect(escape, &QShortcut::activated, this, &BaseInspectorView::takeBackTitle);
    return field;
}

QCheckBox* BaseInspectorView::makeEnabledSwitch(InspectorPage& page)
{
    auto* enabled = page.makeSwitch(localized("启用"), &MenuItem::enabled);
    if (m_viewModel->isPluginDisabled()) {
        // The item itself stays as it is, for the day on which its plugin is back.
        enabled->setEnabled(false);
        enabled->setChecked(false);
        enabled->setToolTip(m_viewModel->pluginDisabledReason().value_or(QString()));
    }
    return enabled;
}

void BaseInspectorView::addTargetFolderRows(InspectorPage& page)
{
    page.addHeading(localized("目标配置"));
    auto* field = new PathField([this] { chooseTargetFolder(); });
    page.follow(&MenuItem::targetPath,
        [field](const std::optional<QString>& path) { field->setPath(path.value_or(QString())); });
    page.addCaptioned(localized("目标文件夹"), field);
    auto* choose = makeButton(localized("选择文件夹..."), Bezel::Rounded, 11);
    connect(choose, &QPushButton::clicked, this, &BaseInspectorView::chooseTargetFolder);
    page.add(choose, 8);
}

void BaseInspectorView::chooseTargetFolder()
{
    const auto present
        = expandingTilde(m_viewModel->formData.value().targetPath.value_or(QString()));
    FilePanel {
        .kind = FilePanel::Kind::ChooseFolder,
        .message = localized("选择目标文件夹"),
        .directory = present,
    }
        .choose(this, [this](const QStringList& paths) {
            if (!paths.isEmpty())
                m_viewModel->chooseTargetFolder(paths.first());
        });
}

void BaseInspectorView::addPluginRows(InspectorPage& page)
{
    page.addHeading(localized("插件信息"));
    auto* name = new BadgeView;
    name->setText(m_viewModel->pluginName().value_or(localized("未知插件")));
    page.addCaptioned(localized("来自插件"), name);
    auto* manage = makeButton(localized("管理此插件..."), Bezel::Rounded, 11);
    connect(manage, &QPushButton::clicked, this, [this] {
        if (const auto pluginId = m_viewModel->formData.value().pluginId)
            m_viewModel->showPluginInManagerRequested.send(*pluginId);
    });
    page.add(manage);
}
