#include "Core/Updates/UpdateWindow.h"

#include "Common/Views/Label.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Look/ReadableText.h"
#include "Platform/Desktop/Windows/EscapeKey.h"
#include "Platform/Desktop/Windows/StrayClicks.h"
#include "Platform/Images/Pictures.h"

#include <QCloseEvent>
#include <QHBoxLayout>
#include <QPlainTextEdit>
#include <QProgressBar>
#include <QPushButton>
#include <QVBoxLayout>
#include <QWindow>

namespace {

constexpr int iconSize = 64;
constexpr int contentsWidth = 360;
constexpr int notesHeight = 180;
constexpr int progressSteps = 1000;

}

UpdateWindow::UpdateWindow()
    : m_title(new Label({}, 15, QFont::DemiBold))
    , m_detail(new Label({}, 13, QFont::Normal, SystemColor::SecondaryLabel))
    , m_notes(new QPlainTextEdit)
    , m_progress(new QProgressBar)
    , m_dismissButton(new QPushButton)
    , m_installButton(new QPushButton(localized("安装更新")))
{
    setWindowTitle(localized("软件更新"));

    auto* icon = new QLabel;
    icon->setPixmap(Pictures::icon("AppIcon").pixmap(iconSize, iconSize));
    m_detail->setWordWrap(true);
    m_detail->setFixedWidth(contentsWidth);
    m_progress->setFixedWidth(contentsWidth);
    makeReadable(*m_notes);
    // Then its frame is that of a field.
    m_notes->viewport()->setAutoFillBackground(false);
    m_notes->setFixedHeight(notesHeight);
    m_notes->setAccessibleName(localized("更新内容"));
    m_progress->setTextVisible(false);
    m_installButton->setDefault(true);

    auto* buttons = new QHBoxLayout;
    buttons->addStretch();
    buttons->addWidget(m_dismissButton);
    buttons->addWidget(m_installButton);

    auto* contents = new QVBoxLayout;
    contents->setSpacing(8);
    contents->addWidget(m_title);
    contents->addWidget(m_detail);
    contents->addWidget(m_notes);
    contents->addWidget(m_progress);
    contents->addSpacing(8);
    contents->addLayout(buttons);

    auto* layout = new QHBoxLayout(this);
    layout->setContentsMargins(20, 20, 20, 20);
    layout->setSpacing(16);
    layout->addWidget(icon, 0, Qt::AlignTop);
    layout->addLayout(contents);
    layout->setSizeConstraint(QLayout::SetFixedSize);

    closeWithEscape(*this);
    // A scheduled check opens it where the user may be about to click.
    winId();
    StrayClicks::ignore(*windowHandle());
    connect(m_dismissButton, &QPushButton::clicked, this, &UpdateWindow::close);
    connect(m_installButton, &QPushButton::clicked, this, &UpdateWindow::installChosen);
}

void UpdateWindow::showParts(
    const QString& title, const QString& detail, const QString& dismissTitle)
{
    m_title->setText(title);
    m_detail->setText(detail);
    m_detail->setVisible(!detail.isEmpty());
    // A screen reader says it with the button that has the keys.
    for (auto* button : { m_dismissButton, m_installButton })
        button->setAccessibleDescription((title + '\n' + detail).trimmed());
    m_dismissButton->setText(dismissTitle);
    m_dismissButton->setVisible(!dismissTitle.isEmpty());
}

void UpdateWindow::showChecking()
{
    showParts(localized("正在检查更新…"), {}, localized("取消"));
    m_notes->hide();
    m_installButton->hide();
    m_progress->setRange(0, 0);
    m_progress->show();
}

void UpdateWindow::showUpdate(const AppcastItem& item, const QString& runningVersion)
{
    showParts(localized("Tevolta Pro %@ 可安装", item.update.version),
        localized("正在运行的是 %@。", runningVersion), localized("稍后"));
    m_notes->setPlainText(item.notes);
    m_notes->setVisible(!item.notes.isEmpty());
    m_progress->hide();
    m_installButton->show();
    m_installButton->setFocus();
}

void UpdateWindow::showProgress(double part)
{
    if (m_installButton->isVisible()) {
        showParts(localized("正在下载更新…"), {}, localized("取消"));
        m_notes->hide();
        m_installButton->hide();
        m_progress->setRange(0, progressSteps);
        m_progress->show();
    }
    m_progress->setValue(int(part * progressSteps));
}

void UpdateWindow::showInstalling()
{
    showParts(localized("正在安装更新…"), localized("完成后，新版本会自动打开。"), {});
    m_progress->setRange(0, 0);
}

void UpdateWindow::closeEvent(QCloseEvent* event)
{
    // Without that button there is nothing to call off any more.
    if (m_dismissButton->isHidden()) {
        event->ignore();
        return;
    }
    Q_EMIT dismissed();
}
