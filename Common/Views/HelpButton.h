#pragma once

#include <QPointer>
#include <QToolButton>

/// A small question mark that explains a setting in a popover.
class HelpButton : public QToolButton {
    Q_OBJECT
public:
    explicit HelpButton(const QString& message, QWidget* parent = nullptr);

    void showHelp();

private:
    QString m_message;
    QPointer<QWidget> m_popover;
};
