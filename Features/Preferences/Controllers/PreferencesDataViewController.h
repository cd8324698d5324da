#pragma once

#include "Features/Preferences/CloudStorage.h"
#include "Features/Preferences/Controllers/PreferencesPane.h"
#include "Features/Preferences/RestoreChoice.h"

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
    void lookForLastBackup();
    /// Screen readers say only what the keys come to.
    void describeState();

    void backupClicked();
    void restoreClicked();
    /// Also asks for one of several.
    void askBeforeRestoring(const RestoreChoice& choice, const QString& message);
    void restore(const QString& identity, CloudStorage::Missing missing);
    void finishRestore(
        const Outcome<CloudStorage::Restored>& restored, const QString& refusedPlugins);
    void askForPartOfBackup(const QString& identity, const QString& text);
    void autoBackupClicked(bool isOn);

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

    QPushButton* m_chooseFolder = nullptr;
    QPushButton* m_backup = nullptr;
    QPushButton* m_restore = nullptr;
    SpinningProgressView* m_spinner = nullptr;
    Label* m_status = nullptr;
    Label* m_lastBackup = nullptr;
    QCheckBox* m_autoBackup = nullptr;

    QString m_transferStatus;
    bool m_isTransferring = false;
    /// When the transfer began.
    bool m_hadFolder = false;
    bool m_isLooking = false;
    bool m_isLastBackupGone = false;
    /// While the pane is on screen.
    QTimer m_nextLook;
};
