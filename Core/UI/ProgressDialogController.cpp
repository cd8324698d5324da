#include "Core/UI/ProgressDialogController.h"

#include "Common/Views/Label.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Look/AccessibleControls.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"

#include <cmath>
#include <QAccessible>
#include <QDialog>
#include <QProgressBar>
#include <QPushButton>
#include <QVBoxLayout>
#include <QWindow>

namespace {

constexpr int contentWidth = 400;
constexpr int sideMargin = 20;
/// The bar counts in integers.
constexpr int stepsPerPercent = 10;

}

class ProgressDialogController::Panel : public QDialog {
public:
    explicit Panel(bool isClosable) { setClosable(isClosable); }

    /// Escape, title bar and window manager end up here.
    void reject() override
    {
        if (!m_isClosable)
            return;
        if (questionBefore.isEmpty())
            return QDialog::reject();
        // A key may be pressed again before the question is there.
        if (std::exchange(m_isAsking, true))
            return;
        const Alert alert {
            .message = questionBefore,
            .detail = localized("它还在执行。以后要停止它，请选择「窗口 → 前置全部窗口」。"),
            .style = Alert::Style::Warning,
            .buttons = { localized("停止"), localized("继续执行") },
            .dismissingButton = 1,
            .warnsOfLoss = true,
        };
        alert.ask(this, [this](int button) {
            m_isAsking = false;
            if (button == 0)
                return QDialog::reject();
            isPutAway = true;
            hide();
        });
    }

    void setClosable(bool isClosable)
    {
        m_isClosable = isClosable;
        auto flags = Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint;
        flags.setFlag(Qt::WindowCloseButtonHint, isClosable);
        // Unlike setWindowFlags, this leaves an open window where it is.
        overrideWindowFlags(flags);
        if (auto* window = windowHandle()) {
            window->setFlags(flags);
            // GNOME draws the new button with the next title.
            window->setTitle(window->title());
        }
    }

    QString questionBefore;
    bool isPutAway = false;

private:
    bool m_isClosable;
    bool m_isAsking = false;
};

ProgressDialogController::ProgressDialogController(
    const QString& title, const QString& message, bool indeterminate, bool cancellable)
    : m_panel(new Panel(cancellable))
    , m_messageLabel(new Label)
    , m_progressIndicator(new QProgressBar)
{
    m_panel->setWindowTitle(PlainText::windowTitle(title));
    // Without a range the bar moves by itself.
    m_progressIndicator->setRange(0, indeterminate ? 0 : 100 * stepsPerPercent);
    m_progressIndicator->setValue(0);
    m_progressIndicator->setTextVisible(false);
    setupLayout(message, cancellable);
    UserRequest::lastWhileWatched(*m_panel);
    QObject::connect(
        m_panel, &QDialog::finished, m_panel, [this](int result) { panelDidFinish(result); });
}

ProgressDialogController::~ProgressDialogController()
{
    if (!m_panel)
        return;
    // Others still have to hear that it is gone.
    QObject::disconnect(m_panel, &QDialog::finished, nullptr, nullptr);
    m_panel->hide();
    // The controller may go while its window still reports that it has closed.
    m_panel->deleteLater();
}

QDialog& ProgressDialogController::panel() const { return *m_panel; }

void ProgressDialogController::setupLayout(const QString& message, bool cancellable)
{
    m_messageLabel->setProperty(accessibleRoleProperty, QAccessible::Paragraph);
    m_messageLabel->setAlignment(Qt::AlignCenter);
    // Chinese letters are higher than others, and the bar must not jump between names of files.
    m_messageLabel->setText("A\u4e2d");
    m_messageLabel->setFixedSize(
        contentWidth - 2 * sideMargin, m_messageLabel->sizeHint().height());
    m_progressIndicator->setFixedHeight(20);

    auto* layout = new QVBoxLayout(m_panel);
    layout->setContentsMargins(sideMargin, 20, sideMargin, 16);
    layout->setSpacing(12);
    layout->addWidget(m_messageLabel);
    layout->addWidget(m_progressIndicator);
    if (cancellable) {
        auto* cancelButton = new QPushButton(localized("取消"));
        cancelButton->setMinimumWidth(80);
        // A Return or Space that was meant for another window must not end the work.
        cancelButton->setAutoDefault(false);
        layout->addWidget(cancelButton, 0, Qt::AlignHCenter);
        QObject::connect(cancelButton, &QPushButton::clicked, m_panel,
            [panel = m_panel.data()] { panel->done(QDialog::Rejected); });
    }
    layout->addStretch();
    showMessage(message);
    m_panel->setAccessibleDescription(message);

    const auto leastHeight = cancellable ? 120 : 100;
    m_panel->setFixedSize(contentWidth, std::max(leastHeight, layout->sizeHint().height()));
    m_panel->setFocusPolicy(Qt::StrongFocus);
    m_panel->setFocus();
}

void ProgressDialogController::show(OnCancel onCancel)
{
    m_onCancelCallback = std::move(onCancel);
    DesktopWindows::openPanel(*m_panel);
}

void ProgressDialogController::showWithoutKeys(OnCancel onCancel)
{
    m_onCancelCallback = std::move(onCancel);
    DesktopWindows::openPanelWithoutKeys(*m_panel);
}

void ProgressDialogController::askWhenClosed(const QString& title)
{
    m_panel->questionBefore = localized("要停止「%@」吗？", title);
}

void ProgressDialogController::bringBack()
{
    if (std::exchange(m_panel->isPutAway, false))
        DesktopWindows::openPanelWithoutKeys(*m_panel);
}

void ProgressDialogController::leaveToUser()
{
    // A bar that moves by itself would go on.
    if (m_progressIndicator->maximum() == 0)
        m_progressIndicator->setRange(0, 1);
    setMessage(localized("插件已停止。"));
    if (auto* cancelButton = m_panel->findChild<QPushButton*>())
        cancelButton->setText(localized("好"));
    m_panel->setClosable(true);
}

void ProgressDialogController::update(double value, const std::optional<QString>& message)
{
    MainQueue::post([weak = weak_from_this(), value, message] {
        const auto self = weak.lock();
        if (!self)
            return;
        if (std::isfinite(value)) {
            auto& bar = *self->m_progressIndicator;
            bar.setRange(0, 100 * stepsPerPercent);
            bar.setValue(qRound(std::clamp(value, 0.0, 100.0) * stepsPerPercent));
        }
        if (message)
            self->showMessage(*message);
    });
}

void ProgressDialogController::setMessage(const QString& message)
{
    MainQueue::post([weak = weak_from_this(), message] {
        if (const auto self = weak.lock())
            self->showMessage(message);
    });
}

void ProgressDialogController::showMessage(const QString& message)
{
    auto line = message;
    line.replace(u'\n', u' ');
    const auto shown = m_messageLabel->fontMetrics().elidedText(
        line, Qt::ElideRight, m_messageLabel->maximumWidth());
    m_messageLabel->setText(shown);
    m_messageLabel->setAccessibleName(message);
    m_messageLabel->setToolTip(shown == line ? QString() : PlainText::toolTip(message));
}

void ProgressDialogController::close()
{
    MainQueue::sync([this] {
        if (m_panel->isVisible())
            m_panel->done(QDialog::Accepted);
    });
}

void ProgressDialogController::panelDidFinish(int result)
{
    if (result == QDialog::Accepted)
        return;
    m_isCancelled = true;
    // The callback may let go of the controller.
    const auto self = weak_from_this().lock();
    if (const auto onCancel = std::exchange(m_onCancelCallback, {}))
        onCancel();
}
