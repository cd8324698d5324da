/*
 * Turns a list of field descriptions into a form window, applies changes to it while it is open
 * and hands back what was entered. The constructor makes the rows first, then lays the scroll area
 * and the buttons around them and fixes the size of the window. Opening stores the callbacks; the
 * window's finished signal leads to panelDidFinish, which collects the values and picks the
 * callback to run. Changes to fields pass through onMainThread into m_changes and wait there while
 * a popup of the form is open. The window also looks for entries itself, so that a logout that
 * would lose them can be warned of.
 */
#include "Core/UI/FormDialogController.h"

#include "Common/Views/PlaceholderTextView.h"
#include "Core/UI/FormField.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Session/LogoutWarning.h"
#include "Platform/Base/Values/WrittenText.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/KeptKeys.h"

#include <algorithm>
#include <cmath>
#include <QApplication>
#include <QCursor>
#include <QDialog>
#include <QLineEdit>
#include <QMouseEvent>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QStyle>
#include <QTimer>
#include <QVBoxLayout>
#include <QWindow>

namespace {

constexpr int sideMargin = 30;
constexpr int buttonBarHeight = 60;
// Taken off the height of the screen, because a widget's fixed size doesn't include the frame that
// the window system draws around it.
constexpr int titleBarHeight = 40;

/// Can be moved by its background too.
class Panel : public QDialog {
public:
    // CustomizeWindowHint switches off the default decorations, so the window has just those that
    // are listed here.
    Panel()
        : QDialog(nullptr,
            Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint | Qt::WindowSystemMenuHint
                | Qt::WindowCloseButtonHint)
    {
        // Looks once a second until something is entered. A hidden window counts as not filled in,
        // so the looking goes on across the times when the form is closed. After the first hit the
        // timer stops, and the warning is asked for once in the life of the window.
        connect(&m_looks, &QTimer::timeout, this, [this] {
            if (!FormDialogController::isFilledIn(this))
                return;
            m_looks.stop();
            // The title is read here and copied, because widgets may be touched on the main thread
            // only.
            inBackground(
                this, [title = windowTitle()] { return warnBeforeLogout(title); },
                [this](const auto& warning) { m_logoutWarning = warning.value(); });
        });
        m_looks.start(std::chrono::seconds(1));
    }

protected:
    void mousePressEvent(QMouseEvent* event) override { m_pressed = event->position().toPoint(); }
    void mouseMoveEvent(QMouseEvent* event) override
    {
        // Counts the way across plus the way down: 6 and 5 make 11, which is past a start distance
        // of 10. A click with a trembling hand therefore moves nothing.
        const auto distance = (event->position().toPoint() - m_pressed).manhattanLength();
        if (event->buttons() == Qt::LeftButton && distance >= QApplication::startDragDistance())
            windowHandle()->startSystemMove();
    }

private:
    QPoint m_pressed;
    /// Until something is filled in, which the end of the session would take away.
    QTimer m_looks;
    // Held for as long as the window lives, even if the user empties the fields again.
    std::shared_ptr<void> m_logoutWarning;
};

// Any one of three signs is enough: a field that reports an entry, a line edit that was modified,
// or a text document that was modified. QLineEdit clears its modified flag in setText, so a text
// that the program sets doesn't count by the second sign.
bool isAnyFieldFilledIn(const QWidget& form)
{
    // What is typed may not be a value yet.
    return std::ranges::any_of(form.findChildren<QWidget*>(),
               [](const QWidget* widget) {
                   const auto* field = dynamic_cast<const FormField*>(widget);
                   return field && field->isFilledIn();
               })
        || std::ranges::any_of(form.findChildren<QLineEdit*>(), &QLineEdit::isModified)
        || std::ranges::any_of(form.findChildren<PlaceholderTextView*>(),
            [](const auto* text) { return text->document()->isModified(); });
}

// With a least of 240 and a standard of 500, a size of 100 gives 240, 600 stays 600, and infinity
// or NaN gives 500. The test for finite sizes has to come first: std::max would let NaN through,
// and its conversion to int is undefined.
double usable(double size, double least, double standard)
{
    return std::isfinite(size) ? std::max(size, least) : standard;
}

QSize freeArea()
{
    // Null when the pointer is on no screen.
    const auto* screen = QGuiApplication::screenAt(QCursor::pos());
    if (!screen)
        screen = QGuiApplication::primaryScreen();
    return screen->availableSize() - QSize(0, titleBarHeight);
}

}

FormDialogController::FormDialogController(
    const QString& title, const Value::List& fields, double width, double maxHeight)
    : m_panel(new Panel)
{
    const auto screen = freeArea();
    // The screen has the last word, even against the least width of 240. A width of 500 leaves 440
    // for the controls, after a margin of 30 on either side.
    const auto contentWidth = int(std::min<double>(usable(width, 240, 500), screen.width()));
    m_panel->setWindowTitle(PlainText::windowTitle(title));
    setupLayout(buildFormControls(fields, contentWidth - 2 * sideMargin), contentWidth,
        std::min<double>(usable(maxHeight, 180, 500), screen.height()));
    // This holds a bare pointer to the form, which is why the destructor has to disconnect it
    // before the window goes.
    QObject::connect(
        m_panel, &QDialog::finished, m_panel, [this](int result) { panelDidFinish(result); });
}

FormDialogController::~FormDialogController()
{
    // The QPointer is null when the window has already been destroyed by another owner, such as a
    // parent widget.
    if (!m_panel)
        return;
    // Others still have to hear that it is gone.
    QObject::disconnect(m_panel, &QDialog::finished, nullptr, nullptr);
    // The form may go while its window still reports that it has closed.
    m_panel->deleteLater();
}

// Adds one entry to m_unreadProperties for each description, in their order, whether or not a row
// comes of it. In its map, true marks a key that was looked for without getting a usable value,
// and false one that nothing asked for.
QVBoxLayout* FormDialogController::buildFormControls(const Value::List& fields, int controlWidth)
{
    Log::info("[FormDialogController] Building ", fields.size(), " form controls");
    auto* form = new QVBoxLayout;
    form->setSpacing(8);
    auto isFirst = true;
    QStringList texts;
    for (const auto& properties : fields) {
        const FormFieldDescription description(properties, controlWidth);
        if (!description.type) {
            // Its values may be secret.
            QStringList keys;
            for (const auto& key : properties.dictionary().value_or(Value::Dictionary()).keys())
                keys << key.text().value_or(QString());
            Log::warning("[FormDialogController] Skipping field without type: ", keys);
            m_unreadProperties.append({ QString(), { { "type", true } } });
            continue;
        }
        Log::info("[FormDialogController] Building field type: ", *description.type,
            ", id: ", description.id.value_or("no-id"),
            ", loading: ", flagOf(properties["loading"]).value_or(false) ? "true" : "false");
        if (*description.type == QLatin1String("label"))
            texts << description.shownText("text").value_or(QString());
        // The test for completeness has to come before make, because most constructors of fields
        // read the label without checking that there is one.
        auto* field = description.isComplete() ? FormField::make(description) : nullptr;
        // Nobody has looked for the rest of a field that doesn't appear.
        const auto* missing = !description.id ? "id" : !description.label ? "label" : "type";
        // A field that couldn't be made names one missing key, the first of id, label and type. A
        // complete description whose type is unknown thus reports "type".
        m_unreadProperties.append({ *description.type,
            field ? description.unreadKeys() : QMap<QString, bool> { { missing, true } } });
        if (!description.isComplete())
            continue;
        if (field) {
            if (!isFirst)
                form->addSpacing(field->spaceAbove());
            form->addWidget(field);
            // Labels and separators may have no id. They are shown but can't be updated, and they
            // give no value. If two fields share an id, both stand in m_controls, while updates
            // reach the later one.
            if (field->id) {
                m_controls << field;
                m_controlMap.insert(*field->id, field);
            }
        }
        isFirst = false;
    }
    form->addStretch();
    // Read aloud when the form opens.
    m_panel->setAccessibleDescription(texts.join('\n'));
    return form;
}

// Runs once, after buildFormControls: it gives the rows to the window and then looks for the first
// control that can have the keys.
void FormDialogController::setupLayout(QVBoxLayout* form, int width, double maxHeight)
{
    auto* scrollView = new QScrollArea;
    auto* formView = new QWidget;
    // The rows keep their place when the scroll bar takes its part of the right margin.
    const auto scrollBarWidth = scrollView->style()->pixelMetric(QStyle::PM_ScrollBarExtent);
    // With a width of 500 and a scroll bar of 14, a row takes 30 + 440 + 16 = 486, exactly what
    // the bar leaves free.
    form->setContentsMargins(sideMargin, 20, sideMargin - scrollBarWidth, 20);
    formView->setLayout(form);
    scrollView->setWidget(formView);
    scrollView->setWidgetResizable(true);
    scrollView->setFrameShape(QFrame::NoFrame);
    scrollView->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    scrollView->setFocusPolicy(Qt::NoFocus);
    // Has to follow setWidget, which turns the filling of the background on.
    for (auto* view : { scrollView->viewport(), formView })
        view->setAutoFillBackground(false);

    auto* cancelButton = new QPushButton(localized("取消"));
    m_submitButton = new QPushButton(localized("确定"));
    auto* buttonBar = new QHBoxLayout;
    buttonBar->setContentsMargins(sideMargin, 0, sideMargin, 0);
    buttonBar->setSpacing(12);
    buttonBar->addStretch();
    for (auto* button : { cancelButton, m_submitButton }) {
        button->setMinimumWidth(80);
        buttonBar->addWidget(button);
    }
    // Has no width; its height alone makes the button bar 60 high, since the bar has no margins
    // above and below.
    buttonBar->addSpacerItem(new QSpacerItem(0, buttonBarHeight));

    auto* layout = new QVBoxLayout(m_panel);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(scrollView, 1);
    layout->addLayout(buttonBar);
    // Counts only once the button lies in its window; else the first "浏览..." is the default.
    m_submitButton->setDefault(true);
    // A form without fields that comes without the keys would give them to the first button.
    auto* first = m_panel->nextInFocusChain();
    // Comes to an end because the two buttons can have the keys, whatever the rows hold.
    while (first->focusPolicy() == Qt::NoFocus)
        first = first->nextInFocusChain();
    if (first == cancelButton)
        m_submitButton->setFocus();
    // It keeps the keys while it loads.
    else if (first->focusPolicy() == Qt::ClickFocus)
        first->setFocus();
    // What is typed first takes the place of the default, as after Tab, and of what the plugin
    // fills in before the window has the keys.
    if (auto* text = qobject_cast<QLineEdit*>(first)) {
        text->setFocus();
        text->selectAll();
    }
    updateSubmitButtonState();
    // Checks the fields in the order of the form and asks about the first wrong one, while the
    // window stays open. Only when none is wrong does accept lead on to panelDidFinish.
    QObject::connect(m_submitButton, &QPushButton::clicked, m_panel, [this] {
        const auto wrong = std::ranges::find_if(m_controls, &FormField::isWrong);
        if (wrong == m_controls.end())
            m_panel->accept();
        else
            (*wrong)->askAgain();
    });
    QObject::connect(cancelButton, &QPushButton::clicked, m_panel, &QDialog::reject);

    // Captions wrap, so the height depends on the width. Rows of 300 make a window of 300 + 20 +
    // 60 = 380; rows of 700 would make 780, are cut to a limit of 500 and scroll.
    const auto formHeight = form->hasHeightForWidth() ? form->totalHeightForWidth(width)
                                                      : form->totalSizeHint().height();
    m_panel->setFixedSize(
        width, int(std::min<double>(formHeight + 20 + buttonBarHeight, maxHeight)));
}

// Without callbacks the answer travels through m_result alone. panelDidFinish sets it before exec
// returns, and it stays empty after a cancel.
std::optional<Value::Dictionary> FormDialogController::runModal()
{
    m_result.reset();
    m_onSubmitCallback = {};
    m_onCancelCallback = {};
    m_panel->setModal(true);
    DesktopWindows::open(*m_panel);
    m_panel->exec();
    return m_result;
}

void FormDialogController::beginSheet(
    QWidget& parent, OnLoad onLoad, OnSubmit onSubmit, OnCancel onCancel)
{
    show(&parent, std::move(onLoad), std::move(onSubmit), std::move(onCancel));
}

void FormDialogController::showNonBlocking(OnLoad onLoad, OnSubmit onSubmit, OnCancel onCancel)
{
    show(nullptr, std::move(onLoad), std::move(onSubmit), std::move(onCancel));
}

void FormDialogController::show(
    QWidget* parent, OnLoad onLoad, OnSubmit onSubmit, OnCancel onCancel)
{
    // A form may be opened again after OK. The old answer has to go, since panelDidFinish takes a
    // set result for a submitted form, and from now on entries are kept from being replaced again.
    m_result.reset();
    m_takesCorrections = false;
    m_onSubmitCallback = std::move(onSubmit);
    m_onCancelCallback = std::move(onCancel);
    auto* text = qobject_cast<QLineEdit*>(m_panel->focusWidget());
    // Noted before the window opens. It is -1 when no line edit has the keys or when a part of its
    // text is selected; then the selection is left to Qt.
    const auto cursor = text && !text->hasSelectedText() ? text->cursorPosition() : -1;
    DesktopWindows::openPanel(*m_panel, parent);
    // Qt has selected all of it, and what is typed next would replace what the user has entered
    // before OK.
    if (cursor >= 0)
        text->setCursorPosition(cursor);
    // Marks the field that has the keys, as Tab does it.
    m_panel->setAttribute(Qt::WA_KeyboardFocusChange, !m_controls.isEmpty());
    // Posted, so that it runs after this call has returned. The weak pointer lets the form go in
    // the meantime, and then nothing is called.
    MainQueue::post([weak = weak_from_this(), onLoad = std::move(onLoad)] {
        if (const auto form = weak.lock(); form && onLoad)
            onLoad(*form);
    });
}

// Goes the way of the Cancel button, so onCancel runs. A form that is closed already isn't
// cancelled a second time.
void FormDialogController::close()
{
    if (m_panel->isVisible())
        m_panel->reject();
}

// Null is allowed and gives false, as does a window of another kind.
bool FormDialogController::isFilledIn(const QWidget* window)
{
    return dynamic_cast<const Panel*>(window) && window->isVisible() && isAnyFieldFilledIn(*window);
}

bool FormDialogController::isAnyFilledIn()
{
    return std::ranges::any_of(QApplication::topLevelWidgets(), &isFilledIn);
}

void FormDialogController::panelDidFinish(int result)
{
    // A callback may let go of the form.
    const auto self = weak_from_this().lock();
    if (result == QDialog::Accepted)
        m_result = collectValues();
    // Taken out before either is called, so that each runs at most once and a callback that opens
    // the form again can store new ones.
    const auto onSubmit = std::exchange(m_onSubmitCallback, {});
    const auto onCancel = std::exchange(m_onCancelCallback, {});
    if (m_result && onSubmit)
        onSubmit(*m_result);
    else if (!m_result && onCancel)
        onCancel();
}

// A call from another thread comes back here on the main thread, and from then on both kinds take
// the same way. When changes are waiting already, a new one goes behind them, so that the order is
// kept.
void FormDialogController::onMainThread(Change change)
{
    if (MainQueue::isCurrent()) {
        m_changes.append(std::move(change));
        // Otherwise it goes with those that wait already.
        if (m_changes.size() == 1)
            applyChanges();
        return;
    }
    MainQueue::post([weak = weak_from_this(), change = std::move(change)] {
        if (const auto form = weak.lock())
            form->onMainThread(change);
    });
}

void FormDialogController::applyChanges()
{
    // Follows the parents of the open popup upwards. It ends at null when there is no popup or
    // when the popup belongs to another window, and then nothing has to wait.
    const QWidget* openList = QApplication::activePopupWidget();
    while (openList && openList != m_panel)
        openList = openList->parentWidget();
    if (!openList) {
        // The list is emptied before the changes run. A change that one of them makes then finds
        // it empty and is applied at once instead of being left behind.
        for (const auto& change : std::exchange(m_changes, {}))
            change(*this);
        return;
    }
    // Its rows would become others under the pointer.
    MainQueue::postAfter(m_panel.data(), std::chrono::milliseconds(50), [weak = weak_from_this()] {
        // Looks again every 50 milliseconds until the popup has closed. m_changes stays filled for
        // that time, so a later change joins it and starts no second wait.
        if (const auto form = weak.lock())
            form->applyChanges();
    });
}

bool FormDialogController::holdsEntry(const FormField& field) const
{
    return !m_takesCorrections && field.isFilledIn();
}

// Keys that are absent or of another kind change nothing. Options come before the value, so that
// the value can be found among them, and the submit button comes last, when the loading state is
// settled.
void FormDialogController::updateField(const QString& fieldId, const Value& properties)
{
    onMainThread([fieldId, properties](FormDialogController& form) {
        auto* field = form.m_controlMap.value(fieldId);
        if (!field)
            return Log::warning("[FormDialogController] Field not found: ", fieldId);
        if (const auto isLoading = flagOf(properties["loading"]))
            field->setLoading(*isLoading);
        if (const auto options = properties["options"].textList())
            field->setOptions(*options);
        if (const auto* value = properties.find("value"); value && !form.holdsEntry(*field))
            field->giveValue(*value);
        if (const auto text = writtenText(properties["text"]))
            field->setLabelText(*text);
        if (const auto isEnabled = flagOf(properties["enabled"]))
            field->setControlEnabled(*isEnabled);
        form.updateSubmitButtonState();
    });
}

void FormDialogController::setFieldLoading(const QString& fieldId, bool loading)
{
    updateField(fieldId, Value::dictionary({ { "loading", loading } }));
}

// Makes two changes, which stay in this order: the options first, then the default that is to be
// chosen from them. What the user has entered is kept from the default.
void FormDialogController::setFieldOptions(
    const QString& fieldId, const QStringList& options, const std::optional<QString>& defaultValue)
{
    updateField(fieldId, Value::dictionary({ { "options", options }, { "loading", false } }));
    if (defaultValue)
        setFieldValue(fieldId, *defaultValue);
}

void FormDialogController::setFieldValue(const QString& fieldId, const Value& value)
{
    onMainThread([fieldId, value](FormDialogController& form) {
        auto* field = form.m_controlMap.value(fieldId);
        if (field && !form.holdsEntry(*field))
            field->giveValue(value);
    });
}

void FormDialogController::setFieldEnabled(const QString& fieldId, bool enabled)
{
    updateField(fieldId, Value::dictionary({ { "enabled", enabled } }));
}

void FormDialogController::setFieldPlaceholder(const QString& fieldId, const QString& placeholder)
{
    onMainThread([fieldId, placeholder](FormDialogController& form) {
        if (auto* field = form.m_controlMap.value(fieldId))
            field->setPlaceholder(placeholder);
    });
}

// A field without a value is left out. A number field that was emptied isn't wrong, so OK works,
// but its id is missing from the answer.
Value::Dictionary FormDialogController::collectValues() const
{
    Value::Dictionary values;
    for (const auto* field : m_controls) {
        if (const auto value = field->value())
            values.insert(*field->id, *value);
    }
    return values;
}

// The state has to be read before the loop, which ends it. Options and values that arrive
// afterwards are still applied.
bool FormDialogController::endLoading()
{
    const bool wasLoading = isLoading();
    for (auto* field : std::as_const(m_controlMap))
        field->setLoading(false);
    updateSubmitButtonState();
    return wasLoading;
}

bool FormDialogController::isLoading() const
{
    return std::ranges::any_of(
        m_controlMap, [](const FormField* field) { return field->isLoading(); });
}

// A single loading field keeps OK disabled. Whatever changes the loading state of a field has to
// end here.
void FormDialogController::updateSubmitButtonState()
{
    setEnabledKeepingKeys(*m_submitButton, !isLoading());
}
