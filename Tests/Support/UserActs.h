#pragma once

#include <functional>
#include <QDialog>
#include <QString>

/// What a person does in the windows of the application, for tests that wait for the outcome.
namespace UserActs {

/// The visible dialog with this title.
QDialog* openDialog(const QString& title);
/// The visible alert with this message.
QDialog* openAlert(const QString& message);
/// Acts in this dialog as soon as it is open; the caller may wait in an event loop meanwhile.
void whenOpen(const QString& title, std::function<void(QDialog& dialog)> act);
/// Clicks on the button with this title; false when it can't be pressed.
bool press(const QWidget& window, const QString& title);
/// Drags these files there and lets them go.
void drop(QWidget* widget, const QStringList& paths);

}
