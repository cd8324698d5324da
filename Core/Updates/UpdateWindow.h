#pragma once

#include "Core/Updates/Appcast.h"

#include <QWidget>

class Label;
class QLabel;
class QPlainTextEdit;
class QProgressBar;
class QPushButton;

/// The window that leads through an update: looking for one, its release notes, its installation.
class UpdateWindow : public QWidget {
    Q_OBJECT

public:
    UpdateWindow();

    void showChecking();
    void showUpdate(const AppcastItem& item, const QString& runningVersion);
    void showProgress(double part);
    /// The new version is being put in place; that can't be called off.
    void showInstalling();

Q_SIGNALS:
    void installChosen();
    /// The person has cancelled, or wants to decide later.
    void dismissed();

protected:
    void closeEvent(QCloseEvent* event) override;

private:
    void showParts(const QString& title, const QString& detail, const QString& dismissTitle);

    Label* m_title;
    Label* m_detail;
    QPlainTextEdit* m_notes;
    QProgressBar* m_progress;
    QPushButton* m_dismissButton;
    QPushButton* m_installButton;
};
