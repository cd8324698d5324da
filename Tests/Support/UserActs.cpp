/*
 * Finds open windows by their texts and sends them clicks and drops in this process. Everything
 * here works on widgets and so belongs in the GUI thread.
 */
#include "Tests/Support/UserActs.h"

#include "Platform/Desktop/Dialogs/Alert.h"

#include <QApplication>
#include <QDropEvent>
#include <QMimeData>
#include <QPushButton>
#include <QTest>
#include <QTextEdit>
#include <QTimer>

QDialog* UserActs::openDialog(const QString& title)
{
    for (auto* window : QApplication::topLevelWidgets()) {
        auto* dialog = qobject_cast<QDialog*>(window);
        if (dialog && dialog->isVisible() && dialog->windowTitle() == title)
            return dialog;
    }
    return nullptr;
}

QDialog* UserActs::openAlert(const QString& message)
{
    for (auto* window : QApplication::topLevelWidgets()) {
        const auto* text = window->findChild<QTextEdit*>();
        // An alert is known by its object name, and its message is compared as plain text, without
        // formatting.
        if (window->objectName() == QLatin1String(Alert::windowName) && window->isVisible() && text
            && text->toPlainText() == message)
            return qobject_cast<QDialog*>(window);
    }
    return nullptr;
}

void UserActs::whenOpen(const QString& title, std::function<void(QDialog& dialog)> act)
{
    auto* look = new QTimer(qApp);
    // Looks again at each tick, so it needs a running event loop, which may be that of the dialog
    // itself. As a child of qApp, the timer ends with the application if the dialog never opens.
    QObject::connect(look, &QTimer::timeout, look, [look, title, act = std::move(act)] {
        auto* dialog = openDialog(title);
        if (!dialog)
            return;
        // Stopped before acting: the act may run an event loop of its own, in which another tick
        // would act twice.
        look->stop();
        look->deleteLater();
        act(*dialog);
    });
    look->start(5);
}

bool UserActs::press(const QWidget& window, const QString& title)
{
    for (auto* button : window.findChildren<QPushButton*>()) {
        // A disabled button is passed over, and the search goes on for another with the same
        // title.
        if (button->text() == title && button->isEnabled()) {
            QTest::mouseClick(button, Qt::LeftButton);
            return true;
        }
    }
    return false;
}

void UserActs::drop(QWidget* widget, const QStringList& paths)
{
    QMimeData data;
    QList<QUrl> urls;
    for (const auto& path : paths)
        urls << (path.contains("://") ? QUrl(path) : QUrl::fromLocalFile(path));
    data.setUrls(urls);
    QDragEnterEvent entered({ 5, 5 }, Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
    // sendEvent() returns after the widget has handled the event, so the data may live on the
    // stack.
    QApplication::sendEvent(widget, &entered);
    QDropEvent dropped({ 5, 5 }, Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
    QApplication::sendEvent(widget, &dropped);
}
