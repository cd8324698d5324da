/*
 * Shows questions in windows and brings the index of the pressed button back to the caller. The
 * functions of Alert hand over to the shared presenter; the real one builds an AlertWindow, whose
 * finished signal leads to the completion. From another thread the question is posted to the main
 * thread while the caller waits. The window also guards against keys meant for another one: for a
 * time after it gets them, Return, Enter and Space press nothing.
 */
#include "Platform/Desktop/Dialogs/Alert.h"

#include "Platform/Base/Bundle.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Dialogs/AlertTexts.h"
#include "Platform/Desktop/Look/IconView.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"

#include <algorithm>
#include <QDialog>
#include <QElapsedTimer>
#include <QGuiApplication>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPointer>
#include <QPushButton>
#include <QStyle>
#include <QVBoxLayout>
#include <QWindow>

using namespace std::chrono_literals;

namespace {

/// What has no name of its own is called like the question that it belongs to.
void nameControls(QWidget& accessory, const QString& message)
{
    auto controls = accessory.findChildren<QWidget*>();
    controls.append(&accessory);
    for (auto* control : controls) {
        if (control->focusPolicy() & Qt::TabFocus && control->accessibleName().isEmpty()
            && !qobject_cast<QAbstractButton*>(control))
            control->setAccessibleName(message);
    }
}

QStyle::StandardPixmap iconOf(Alert::Style style)
{
    switch (style) {
    case Alert::Style::Information: return QStyle::SP_MessageBoxInformation;
    case Alert::Style::Warning: return QStyle::SP_MessageBoxWarning;
    case Alert::Style::Critical: return QStyle::SP_MessageBoxCritical;
    }
    Q_UNREACHABLE();
}

class AlertWindow : public QDialog {
public:
    explicit AlertWindow(const Alert& alert, QWidget* owner = nullptr)
        : QDialog(owner)
        , m_titles(alert.buttons.isEmpty() ? QStringList { localized("好") } : alert.buttons)
        , m_dismissingButton(alert.dismissingButton ? alert.dismissingButton : harmlessButton())
        , m_answer(m_dismissingButton.value_or(Alert::noButton))
    {
        setObjectName(Alert::windowName);
        setWindowTitle(Bundle::main().name());
        // Without a dismissing button the close button would do nothing, so these flags leave it
        // out.
        if (!m_dismissingButton)
            setWindowFlags(Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint);

        auto* icon = new IconView(style()->standardIcon(iconOf(alert.style)), 48);

        // Read aloud when the window opens.
        setAccessibleDescription(spokenText(alert));
        auto* accessory = alert.accessory ? alert.accessory() : nullptr;
        auto* texts
            = makeAlertTexts(alert, accessory ? QWidgetItem(accessory).sizeHint().width() : 0);
        if (accessory) {
            nameControls(*accessory, alert.message);
            texts->addWidget(accessory);
        }

        auto* body = new QHBoxLayout;
        body->setSpacing(16);
        body->addWidget(icon, 0, Qt::AlignTop);
        body->addLayout(texts);
        body->addStretch();

        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins(20, 20, 20, 16);
        layout->setSpacing(16);
        layout->setSizeConstraint(QLayout::SetFixedSize);
        layout->addLayout(body);
        // Buttons "Delete" and "Cancel" make 0 the default, or 1 if the alert warns of a loss.
        // This also sets m_defaultButton, which the focus below needs.
        layout->addLayout(makeButtons(alert.warnsOfLoss ? m_dismissingButton.value_or(0) : 0));
        const auto isForKeys = accessory && accessory->focusPolicy() != Qt::NoFocus;
        (isForKeys ? accessory : m_defaultButton)->setFocus();
    }

    /// The button that was pressed. A window that ends without one counts as dismissed.
    int answer() const { return m_answer; }

    /// Escape and the close button press the button that changes nothing, if there is one.
    void reject() override
    {
        // Without one the base class isn't called either, so the window stays open.
        if (m_dismissingButton)
            choose(*m_dismissingButton);
    }

protected:
    bool event(QEvent* event) override
    {
        // Starts anew with each activation, so a Return typed while switching back here is
        // dropped, too.
        if (event->type() == QEvent::Show || event->type() == QEvent::WindowActivate)
            m_timeWithKeys.start();
        return QDialog::event(event);
    }

    /// Of the buttons.
    bool eventFilter(QObject*, QEvent* event) override
    {
        // A focused button gets its keys before the window does, hence the filter. Dropping the
        // press is enough for Space, too: the button clicks on release only after it has seen the
        // press.
        return event->type() == QEvent::KeyPress && isStray(*static_cast<QKeyEvent*>(event));
    }

    void keyPressEvent(QKeyEvent* event) override
    {
        // Keys that the focused widget leaves alone end up here, such as Return in a line edit,
        // which QDialog turns into a click on the default button.
        if (!isStray(*event))
            QDialog::keyPressEvent(event);
    }

private:
    bool isStray(const QKeyEvent& event)
    {
        // Not just a question: a printable letter starts the time again, so after a quickly typed
        // "ok" the Return still falls into it. A repeat of a held key presses nothing at any time,
        // not even with a filled field.
        const auto key = event.key();
        const bool pressesButton
            = key == Qt::Key_Return || key == Qt::Key_Enter || key == Qt::Key_Space;
        // Letters do nothing here: whoever types them looks at another window, and goes on.
        if (!pressesButton && !event.text().isEmpty() && event.text().front().isPrint())
            m_timeWithKeys.start();
        const bool isUnread
            = !m_timeWithKeys.hasExpired(Alert::unreadTime.count()) && !isFieldFilledIn();
        return pressesButton && (event.isAutoRepeat() || isUnread);
    }

    /// Whoever writes something into it has seen the question.
    bool isFieldFilledIn() const
    {
        // Only typing sets isModified; text that the program put there doesn't count.
        const auto* field = qobject_cast<const QLineEdit*>(focusWidget());
        return field && field->isModified();
    }

    QLayout* makeButtons(int defaultButton)
    {
        QList<QPushButton*> buttons;
        int width = 0;
        for (int index = 0; index < m_titles.size(); ++index) {
            buttons.append(makeButton(m_titles[index]));
            connect(buttons.last(), &QPushButton::clicked, this, [this, index] { choose(index); });
            width += buttons.last()->sizeHint().width();
        }
        // Done before the reversal below, since the index counts in the order of m_titles.
        buttons[defaultButton]->setDefault(true);
        m_defaultButton = buttons[defaultButton];

        // Plugins let people choose between files, and a row of those would lead off the screen.
        constexpr int widestRow = 600;
        // Three buttons of 220 pixels make 660 and so stand in a column, in their given order;
        // spacing isn't counted.
        const bool isColumn = width > widestRow;
        auto* layout = new QBoxLayout(isColumn ? QBoxLayout::TopToBottom : QBoxLayout::LeftToRight);
        layout->setSpacing(8);
        if (!isColumn) {
            // As in the desktop's own questions, what the alert asks for stands at the right.
            std::ranges::reverse(buttons);
            layout->addStretch();
        }
        for (auto* button : buttons)
            layout->addWidget(button);
        return layout;
    }

    QPushButton* makeButton(const QString& title)
    {
        constexpr qsizetype longestTitle = 60;
        const auto shown = PlainText::shortened(title, longestTitle);
        auto* button = new QPushButton(PlainText::buttonTitle(shown));
        if (shown != title)
            button->setToolTip(PlainText::toolTip(title));
        button->installEventFilter(this);
        return button;
    }

    // Reads only m_titles, as it runs while the members are still being set up. "Delete" and
    // "Cancel" give 1, a lone button gives 0, "Yes" and "No" give nothing.
    std::optional<int> harmlessButton() const
    {
        for (const auto* title : { "取消", "Cancel" }) {
            if (const auto index = m_titles.indexOf(QString::fromUtf8(title)); index >= 0)
                return int(index);
        }
        return m_titles.size() == 1 ? std::optional(0) : std::nullopt;
    }

    void choose(int index)
    {
        // Set first, since accept() leads to the finished signal, whose receiver reads the answer.
        m_answer = index;
        accept();
    }

    // The order of these three matters: each is initialised with the help of the one before it.
    const QStringList m_titles;
    const std::optional<int> m_dismissingButton;
    int m_answer;
    QWidget* m_defaultButton = nullptr;
    QElapsedTimer m_timeWithKeys;
};

bool isAnyWindowOpening()
{
    return std::ranges::any_of(QGuiApplication::topLevelWindows(), [](const QWindow* window) {
        return window->isVisible() && !window->isExposed()
            && window->windowState() != Qt::WindowMinimized;
    });
}

/// A window that is only opening takes the keys as soon as it stands there, so that is waited for.
/// One on another workspace seems to be opening, too. Whoever has gone on meanwhile keeps the keys.
void bringToFront(const QList<QPointer<QWidget>>& windows, int waits)
{
    // Each round uses up one wait, so 20 of them take about a second before the windows come
    // forward anyway.
    if (waits > 0 && isAnyWindowOpening()) {
        MainQueue::postAfter(50ms, [windows, waits] {
            if (UserRequest::isAwaited())
                bringToFront(windows, waits - 1);
        });
        return;
    }
    // The last one activated ends in front. A window may have gone during the waits, which leaves
    // a null pointer.
    for (const auto& window : windows) {
        if (window && window->isVisible())
            DesktopWindows::activate(*window);
    }
}

class WindowPresenter : public AlertPresenter {
public:
    void present(const Alert& alert, QWidget* owner, Alert::Completion completion) override
    {
        auto* window = new AlertWindow(alert, owner);
        window->setAttribute(Qt::WA_DeleteOnClose);
        // The window is also the receiver, so when it is deleted along with its owner the
        // completion goes without being called.
        QObject::connect(window, &QDialog::finished, window,
            [window, completion = std::move(completion)] { completion(window->answer()); });
        DesktopWindows::openPanel(*window, owner);
    }

    int ask(const Alert& alert) override
    {
        if (MainQueue::isCurrent()) {
            AlertWindow window(alert);
            // Comes before the opening, since modality doesn't change on a window that is already
            // visible.
            window.setModal(true);
            DesktopWindows::open(window);
            window.exec();
            return window.answer();
        }
        // The copies of this share one result. The wait has no limit, so the main thread must not
        // be waiting for this thread.
        const Answer<int> answer;
        MainQueue::post(AwaitedDialogs::opening([this, alert, answer] {
            present(alert, nullptr, [answer](int button) { answer.give(button); });
        }));
        return answer.wait();
    }
};

}

int Alert::ask() const { return AlertPresenter::shared().ask(*this); }

void Alert::ask(QWidget* owner, Completion completion) const
{
    // Calling an empty std::function would throw.
    if (!completion)
        completion = [](int) {};
    AlertPresenter::shared().present(*this, owner, std::move(completion));
}

void Alert::tell(QWidget* owner, const QString& title, const QString& text, Style style)
{
    const Alert message {
        .message = title,
        .detail = text,
        .style = style,
        .buttons = { localized("确定") },
    };
    message.ask(owner);
}

void Alert::bringOpenToFront(Which which)
{
    // These are in the order in which they were made, so the newest question comes in front.
    QList<QPointer<QWidget>> open;
    for (const auto* handle : QGuiApplication::topLevelWindows()) {
        // Asked only of visible windows, since winId() would create a native one for the others.
        auto* window = handle->isVisible() ? QWidget::find(handle->winId()) : nullptr;
        if (window && window->objectName() == QLatin1String(windowName)
            && (which == Which::All || !window->parentWidget()))
            open.append(window);
    }
    if (!open.isEmpty())
        bringToFront(open, 20);
}

void AlertPresenter::present(const Alert& alert, QWidget* owner, Alert::Completion completion)
{
    // A presenter that keeps this version must not answer ask() through present(), or the two
    // would call each other without end.
    const int button = ask(alert);
    // As with a window, the answer comes after the caller has gone on.
    MainQueue::post([button, hasOwner = owner != nullptr, owner = QPointer(owner),
                        completion = std::move(completion)] {
        // The guarded pointer is null both for an owner that has gone and for none at all;
        // hasOwner tells them apart, and only the first drops the answer.
        if (owner || !hasOwner)
            completion(button);
    });
}

AlertPresenter& AlertPresenter::real()
{
    static auto* presenter = new WindowPresenter;
    return *presenter;
}
