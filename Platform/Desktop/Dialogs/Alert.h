#pragma once

#include "Platform/Base/Service.h"
#include "Platform/Desktop/Windows/StrayClicks.h"

#include <functional>
#include <optional>
#include <QString>
#include <QStringList>

class QWidget;

/// A question or message in a window of its own. All texts are shown as plain text.
struct Alert {
    enum class Style { Information, Warning, Critical };
    /// Gets the index of the button.
    using Completion = std::function<void(int button)>;
    /// The answer of a window that was closed by the program, and of whose buttons none dismisses.
    static constexpr int noButton = -1;
    /// The object name of the windows that ask.
    static constexpr auto windowName = "Alert";
    /// For so long after a window has got the keys, none of them presses a button: nobody can have
    /// read it yet, so they were meant for another window.
    static constexpr auto unreadTime = StrayClicks::unreadTime;

    QString message;
    QString detail = {};
    Style style = Style::Information;
    /// In this order; the first is the default unless there is a loss. None gives one button "好".
    QStringList buttons = {};
    /// Makes a widget shown below the text; called on the main thread. It goes with the window.
    std::function<QWidget*()> accessory = {};
    /// The button that Escape and the close button press. Not given, it is "取消" or "Cancel", or
    /// the only one; without any of them they do nothing.
    std::optional<int> dismissingButton = {};
    /// For what can't be undone or gives more rights: Return too presses the dismissing button,
    /// since it may have been meant for another window.
    bool warnsOfLoss = false;

    /// Shows it and returns at once. Only the owner is blocked meanwhile, and nothing without one;
    /// the answer is dropped when the owner goes. Main thread only.
    void ask(QWidget* owner, Completion completion = {}) const;
    /// The same for another thread, which waits for the index of the button. On the main thread it
    /// holds up the caller and blocks all windows: only for a start that can't go on.
    int ask() const;
    /// Shows a message that takes no decision and returns at once.
    static void tell(QWidget* owner, const QString& title, const QString& text,
        Style style = Style::Information);

    /// Those with an owner bring that along.
    enum class Which { All, WithoutOwner };
    /// For questions that have got lost behind other windows.
    static void bringOpenToFront(Which which = Which::All);
};

/// Shows alerts. A test answers in its place.
class AlertPresenter : public Service<AlertPresenter> {
public:
    virtual int ask(const Alert& alert) = 0;
    /// Calls back on the main thread, exactly once unless the owner goes before. A presenter that
    /// answers by itself needs only the other function.
    virtual void present(const Alert& alert, QWidget* owner, Alert::Completion completion);
    static AlertPresenter& real();
};
