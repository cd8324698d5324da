#pragma once

#include "Features/Preferences/Controllers/PreferencesPane.h"
#include "Platform/Base/Queues/Outcome.h"

#include <QPointer>
#include <QTimer>

class SpinningProgressView;

/// Backing up to the cloud folder, and restoring from it.
class PreferencesDataViewController : public PreferencesPane {
    Q_OBJECT
protected:
    void setupUI() override;
    void loadSettings() override { refreshControls(); }
    void viewWillAppear() override;
    void viewWillDisappear() override;

private:
    void chooseFolder();
    void refreshControls();
    void updateStatus();
    void updateLastBackup();

    /// Answers true at once when there is no backup of other menus.
    void askBeforeReplacing(std::function<void(bool isAgreed)> answer);
    void backupClicked();
    void backup();
    void restoreClicked();
    void restore();
    void autoBackupClicked(bool isOn);
    void setAutoBackup(bool isOn);

    void setTransferring(bool isTransferring);
    void setTransferStatus(const QString& status);
    struct Texts {
        QString title;
        QString message;
        /// For the case that the window is closed.
        QString notificationTitle;
    };
    /// Ends a backup or restore and tells how it went.
    void finish(const Outcome<void>& outcome, const Texts& success, const Texts& failure);
    void showResult(const Texts& result);

    QPushButton* m_chooseFolder = nullptr;
    QPushButton* m_backup = nullptr;
    QPushButton* m_restore = nullptr;
    SpinningProgressView* m_spinner = nullptr;
    Label* m_status = nullptr;
    Label* m_lastBackup = nullptr;
    QCheckBox* m_autoBackup = nullptr;

    QString m_transferStatus;
    bool m_isTransferring = false;
    /// What had the keyboard when a backup or restore began.
    QPointer<QWidget> m_focused;
    /// While the pane is on screen.
    QTimer m_nextLook;
};
