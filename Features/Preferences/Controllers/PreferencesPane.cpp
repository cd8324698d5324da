#include "Features/Preferences/Controllers/PreferencesPane.h"

#include "Common/Views/SeparatorLine.h"
#include "Core/Data/Notifications.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Queues/Outcome.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Look/Appearance.h"

#include <QCheckBox>
#include <QPushButton>
#include <QVBoxLayout>

namespace {

constexpr int sideMargin = 40;
constexpr int bottomMargin = 20;

}

QWidget* PreferencesPane::makeView()
{
    auto* view = new QWidget;
    m_column = new QVBoxLayout(view);
    m_column->setContentsMargins(sideMargin, 0, sideMargin, bottomMargin);
    m_column->setSpacing(0);
    return view;
}

void PreferencesPane::viewDidLoad()
{
    setupUI();
    m_column->addStretch();
    loadSettings();
    NotificationCenter::shared()
        .observe(Notifications::settingDidRestore, [this](const Notification&) { loadSettings(); })
        .disposedBy(disposeBag);
    NotificationCenter::shared()
        .observe(Notifications::settingWasNotStored,
            [this](const Notification& notification) {
                tellNotStored(notification.info.text().value_or(QString()));
            })
        .disposedBy(disposeBag);
}

bool PreferencesPane::store(const std::function<void()>& setting)
{
    const auto outcome = Outcome<void>::of(setting);
    if (!outcome)
        tellNotStored(outcome.errorText());
    return bool(outcome);
}

void PreferencesPane::tellNotStored(const QString& reason)
{
    // One click may change several settings.
    if (!view()->isVisible() || std::exchange(m_isTelling, true))
        return;
    const Alert message {
        .message = localized("设置没能保存"), .detail = reason, .style = Alert::Style::Warning
    };
    message.ask(view(), [this](int) {
        m_isTelling = false;
        loadSettings();
    });
}

int PreferencesPane::height()
{
    // Only wrapped texts make it depend on the width.
    return view()->hasHeightForWidth() ? view()->heightForWidth(width)
                                       : view()->sizeHint().height();
}

void PreferencesPane::add(int distance, QWidget* control, int indent)
{
    m_column->addSpacing(distance);
    auto* row = new QHBoxLayout;
    row->addSpacing(indent);
    row->addWidget(control);
    if (control->sizePolicy().horizontalPolicy() == QSizePolicy::Maximum)
        row->addStretch();
    m_column->addLayout(row);
}

void PreferencesPane::addRow(int distance, int spacing, const QList<QWidget*>& controls)
{
    m_column->addSpacing(distance);
    auto* row = new QHBoxLayout;
    row->setSpacing(spacing);
    for (auto* control : controls) {
        if (control)
            row->addWidget(control);
        else
            row->addStretch();
    }
    if (!controls.contains(nullptr))
        row->addStretch();
    m_column->addLayout(row);
}

Label* PreferencesPane::addText(int distance, const QString& text, SystemColor color, int indent)
{
    auto* label = new Label(text, 11, QFont::Normal, color);
    label->setWordWrap(true);
    add(distance, label, indent);
    return label;
}

QCheckBox* PreferencesPane::addCheckBox(
    int distance, const QString& title, const QString& help, int indent, SystemColor helpColor)
{
    auto* checkBox = new QCheckBox(title);
    // Its free room would take clicks, too.
    checkBox->setSizePolicy(QSizePolicy::Maximum, QSizePolicy::Fixed);
    add(distance, checkBox, indent);
    m_helps[checkBox] = addText(4, {}, helpColor, indent);
    setHelp(checkBox, help);
    return checkBox;
}

void PreferencesPane::setHelp(QCheckBox* checkBox, const QString& help)
{
    checkBox->setAccessibleDescription(help);
    m_helps[checkBox]->setText(help);
}

void PreferencesPane::addSeparator() { add(20, new SeparatorLine); }

Label* PreferencesPane::makeTitle(const QString& text) { return new Label(text, 13, QFont::Bold); }

QPushButton* PreferencesPane::makeButton(const QString& title)
{
    auto* button = new QPushButton(title);
    button->setAutoDefault(false);
    return button;
}
