#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <QPointer>
#include <QString>

class Label;
class QDialog;
class QProgressBar;

/// A small window that shows how far some work has come.
///
/// Make it with `std::make_shared` on the main thread and keep it while its window is open.
class ProgressDialogController : public std::enable_shared_from_this<ProgressDialogController> {
public:
    using OnCancel = std::function<void()>;

    /// An indeterminate bar moves without a value until the first update. Only a cancellable panel
    /// can be closed by the user.
    ProgressDialogController(
        const QString& title, const QString& message, bool indeterminate, bool cancellable);
    ~ProgressDialogController();
    ProgressDialogController(const ProgressDialogController&) = delete;
    ProgressDialogController& operator=(const ProgressDialogController&) = delete;

    /// The callback runs once when the user cancels; a later one replaces it.
    void show(OnCancel onCancel = {});
    /// The same, for a panel that opens by itself: the window in use keeps the keys.
    void showWithoutKeys(OnCancel onCancel);
    /// Escape and title bar then ask, and put the panel away when the work shall go on.
    void askWhenClosed(const QString& title);
    /// Shows it again when it was put away.
    void bringBack();
    /// Did the user cancel, by button, Escape or title bar?
    bool isCancelled() const { return m_isCancelled; }
    /// For a panel whose work has gone: from now on the user can close it without a button too.
    void leaveToUser();

    // From any thread.

    /// From 0 to 100; anything beyond shows an empty or a full bar.
    void update(double value, const std::optional<QString>& message = {});
    void setMessage(const QString& message);
    /// Returns when the panel has closed. This is no cancel.
    void close();

    QDialog& panel() const;

private:
    class Panel;

    void setupLayout(const QString& message, bool cancellable);
    /// In one line; the end is cut off when it is too long.
    void showMessage(const QString& message);
    void panelDidFinish(int result);

    QPointer<Panel> m_panel;
    Label* m_messageLabel;
    QProgressBar* m_progressIndicator;
    OnCancel m_onCancelCallback;
    bool m_isCancelled = false;
};
